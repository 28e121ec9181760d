#ifndef FERRY_PUBLIC_WATCHERS_SIMPLE_WATCHER_H_
#define FERRY_PUBLIC_WATCHERS_SIMPLE_WATCHER_H_

#include <stdint.h>

#include "base/core/location.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/task/sequenced_task_runner.h"
#include "ferry/public/system/handle.h"

namespace ferry {

// Runs a callback when a handle has certain signals. The callback runs on the sequence of the
// watcher's task runner, and the watcher must be used and destroyed on that sequence. The callback
// may destroy the watcher. The callback's argument is one of these results:
//
//   kOk                  the handle has the signals
//   kFailedPrecondition  the handle will never have them; a kAutomatic watcher says so only once
//   kCancelled           the handle was closed, and isn't watched any more
class SimpleWatcher {
 public:
  enum class ArmingPolicy : uint32_t {
    // Runs the callback again and again as long as the handle has the signals.
    kAutomatic,
    // Runs the callback once after each call of `Arm` or `ArmOrNotify`.
    kManual,
  };

  using ReadyCallback = base::RepeatingCallback<void(FerryResult)>;
  using ReadyCallbackWithState = base::RepeatingCallback<void(FerryResult, const SignalsState&)>;

  // `handler_tag` is the name of the watcher in traces. It must be a string literal.
  SimpleWatcher(const base::Location& from_here, ArmingPolicy arming_policy,
                base::scoped_refptr<base::SequencedTaskRunner> task_runner =
                    base::SequencedTaskRunner::GetCurrentDefault(),
                const char* handler_tag = nullptr);
  SimpleWatcher(const SimpleWatcher&) = delete;
  SimpleWatcher& operator=(const SimpleWatcher&) = delete;
  ~SimpleWatcher();

  // Starts to watch `handle`, but doesn't own it. The watcher must not be watching a handle
  // already. The callback never runs during this call, and doesn't run at all if the call fails.
  FerryResult Watch(FerryHandle handle, Signals signals, TriggerCondition condition,
                    ReadyCallbackWithState callback);
  FerryResult Watch(FerryHandle handle, Signals signals, ReadyCallback callback);

  bool IsWatching() const { return static_cast<bool>(context_); }

  // Stops watching the handle. The callback doesn't run any more, even if a task for it was already
  // posted.
  void Cancel();

  // Lets the callback run once, as soon as the handle has the signals. If the handle has them
  // already, or never will have them, returns kFailedPrecondition instead. `*ready_result` and
  // `*ready_state` are then what the callback would have got.
  FerryResult Arm(FerryResult* ready_result = nullptr, SignalsState* ready_state = nullptr);

  // Calls `Arm`. If the handle already has the signals, or never will have them, posts a task that
  // runs the callback.
  void ArmOrNotify();

 private:
  class Context;

  void OnHandleReady(uint32_t watch_id, FerryResult result, const SignalsState& state);

  const ArmingPolicy arming_policy_;
  const base::scoped_refptr<base::SequencedTaskRunner> task_runner_;
  const bool is_default_task_runner_;
  const char* const handler_tag_;
  const ScopedTrapHandle trap_;
  base::scoped_refptr<Context> context_;
  // The number of the current watch. Tasks that were posted for an earlier watch have another
  // number, and are ignored.
  uint32_t watch_id_ = 0;
  ReadyCallbackWithState callback_;
  base::WeakPtrFactory<SimpleWatcher> weak_factory_{this};
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WATCHERS_SIMPLE_WATCHER_H_
