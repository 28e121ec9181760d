#ifndef FERRY_PUBLIC_WATCHERS_SIMPLE_WATCHER_H_
#define FERRY_PUBLIC_WATCHERS_SIMPLE_WATCHER_H_

#include <stdint.h>

#include "base/core/location.h"
#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/task/sequenced_task_runner.h"
#include "ferry/public/system/handle.h"

namespace ferry {

// Watches the signals of one handle and runs a callback, on the sequence of its task runner, where
// it is also used and destroyed. The callback may do anything, also destroy the watcher. It gets
//
//   kOk                  the condition is met
//   kFailedPrecondition  it never will be; the watcher doesn't arm itself again
//   kCancelled           the handle was closed; the watch is over
class SimpleWatcher {
 public:
  enum class ArmingPolicy : uint32_t {
    // Notifies again and again while the condition is met.
    kAutomatic,
    // Notifies once for each time that it is armed.
    kManual,
  };

  using ReadyCallback = base::RepeatingCallback<void(FerryResult)>;
  using ReadyCallbackWithState = base::RepeatingCallback<void(FerryResult, const SignalsState&)>;

  // `handler_tag`, a constant text, names the notifications in traces.
  SimpleWatcher(const base::Location& from_here, ArmingPolicy arming_policy,
                base::scoped_refptr<base::SequencedTaskRunner> task_runner =
                    base::SequencedTaskRunner::GetCurrentDefault(),
                const char* handler_tag = nullptr);
  SimpleWatcher(const SimpleWatcher&) = delete;
  SimpleWatcher& operator=(const SimpleWatcher&) = delete;
  ~SimpleWatcher();

  // Starts a watch; none may be going on. Doesn't own `handle`. Never runs the callback itself, and
  // nobody does after a failure.
  FerryResult Watch(FerryHandle handle, Signals signals, TriggerCondition condition,
                    ReadyCallbackWithState callback);
  FerryResult Watch(FerryHandle handle, Signals signals, ReadyCallback callback);

  bool IsWatching() const { return static_cast<bool>(context_); }

  // Nothing more of this watch is delivered.
  void Cancel();

  // kFailedPrecondition when there is nothing to wait for: the outputs then tell what the callback
  // would have got.
  FerryResult Arm(FerryResult* ready_result = nullptr, SignalsState* ready_state = nullptr);

  // The same, but posts that notification.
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
  // Tells the notifications of earlier watches from those of this one.
  uint32_t watch_id_ = 0;
  ReadyCallbackWithState callback_;
  base::WeakPtrFactory<SimpleWatcher> weak_factory_{this};
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WATCHERS_SIMPLE_WATCHER_H_
