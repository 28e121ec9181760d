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
  // Whether a sequence that waits for a synchronous reply may serve synchronous calls meanwhile.
  static constexpr bool AreSyncCallInterruptsEnabled() { return true; }
};

// All that a sequence still attends to while it is blocked in a synchronous call, and the loop in
// which it blocks. Callbacks may register, unregister and wait in their turn.
class SyncHandleRegistry : public base::RefCounted<SyncHandleRegistry> {
 public:
  using HandleCallback = base::RepeatingCallback<void(FerryResult)>;

  // That of the calling sequence. Outside any sequence, a new one each time.
  static base::scoped_refptr<SyncHandleRegistry> current();

  // False when the handle is registered already or can't be watched.
  bool RegisterHandle(FerryHandle handle, Signals signals, HandleCallback callback);
  void UnregisterHandle(FerryHandle handle);

  // An event can have several callbacks. Each is registered for as long as its result lives.
  base::ScopedClosureRunner RegisterEvent(base::WaitableEvent* event,
                                          base::RepeatingClosure callback);

  // Runs the callbacks of what becomes ready until one of the flags is true.
  void Wait(std::span<const bool* const> should_stop);

 private:
  friend class base::RefCounted<SyncHandleRegistry>;
  // An event and the number of one of its registrations.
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
