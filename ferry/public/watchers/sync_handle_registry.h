#ifndef FERRY_PUBLIC_WATCHERS_SYNC_HANDLE_REGISTRY_H_
#define FERRY_PUBLIC_WATCHERS_SYNC_HANDLE_REGISTRY_H_

#include <stdint.h>

#include <map>
#include <span>
#include <utility>

#include "base/functional/callback.h"
#include "base/functional/callback_helpers.h"
#include "base/memory/ref_counted.h"
#include "ferry/public/watchers/wait_set.h"

namespace ferry {

struct SyncCallRestrictions {
  // Returns whether a sequence handles incoming synchronous calls while it waits for the reply to a
  // synchronous call of its own.
  static constexpr bool AreSyncCallInterruptsEnabled() { return true; }
};

// Blocks a sequence while it waits for the reply to a synchronous call. Meanwhile the sequence runs
// no tasks, but the registry runs callbacks for handles and events. A callback may register and
// unregister handles and events, and may itself call `Wait`.
class SyncHandleRegistry : public base::RefCounted<SyncHandleRegistry> {
 public:
  using HandleCallback = base::RepeatingCallback<void(FerryResult)>;

  // Returns the registry of the current sequence. If there is no current sequence, returns a new
  // registry.
  static base::scoped_refptr<SyncHandleRegistry> current();

  // Lets `callback` run when `handle` has the given signals. Returns false if the handle is already
  // registered or can't be watched.
  bool RegisterHandle(FerryHandle handle, Signals signals, HandleCallback callback);
  void UnregisterHandle(FerryHandle handle);

  // Lets `callback` run when `event` is signalled, until the returned object is destroyed. An event
  // can have several callbacks.
  base::ScopedClosureRunner RegisterEvent(base::WaitableEvent* event,
                                          base::RepeatingClosure callback);

  // Blocks until one of the flags in `should_stop` is true. Meanwhile, runs the callbacks of
  // handles and events that are ready.
  void Wait(std::span<const bool* const> should_stop);

 private:
  friend class base::RefCounted<SyncHandleRegistry>;
  // Identifies one registration: its event, and a number that no other registration has.
  using EventKey = std::pair<base::WaitableEvent*, uint64_t>;

  SyncHandleRegistry();
  ~SyncHandleRegistry();

  void UnregisterEvent(EventKey key);
  void RunEventCallbacks(base::WaitableEvent* event);

  WaitSet wait_set_;
  std::map<FerryHandle, HandleCallback> handle_callbacks_;
  std::map<EventKey, base::RepeatingClosure> event_callbacks_;
  uint64_t last_registration_ = 0;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WATCHERS_SYNC_HANDLE_REGISTRY_H_
