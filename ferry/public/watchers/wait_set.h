#ifndef FERRY_PUBLIC_WATCHERS_WAIT_SET_H_
#define FERRY_PUBLIC_WATCHERS_WAIT_SET_H_

#include <stddef.h>

#include <vector>

#include "base/memory/ref_counted.h"
#include "base/synchronization/waitable_event.h"
#include "ferry/public/system/handle.h"

namespace ferry {

// Waits until any of several handles and events is ready. Doesn't own them. Not thread-safe.
class WaitSet {
 public:
  struct ReadyHandle {
    FerryHandle handle;
    // One of these:
    // - kOk: the handle has the signals.
    // - kFailedPrecondition: the handle will never have the signals.
    // - kCancelled: the handle was closed, and is no longer in the set.
    FerryResult result;
    SignalsState signals_state;
  };

  struct Ready {
    base::WaitableEvent* event = nullptr;
    std::vector<ReadyHandle> handles;
  };

  WaitSet();
  WaitSet(const WaitSet&) = delete;
  WaitSet& operator=(const WaitSet&) = delete;
  ~WaitSet();

  // Functions that add something return kAlreadyExists if it is already in the set. Functions that
  // remove something return kNotFound if it isn't in the set.
  FerryResult AddEvent(base::WaitableEvent* event);
  FerryResult RemoveEvent(base::WaitableEvent* event);
  FerryResult AddHandle(FerryHandle handle, Signals signals);
  // From now on, `Wait` doesn't report the handle any more, even if it was already ready.
  FerryResult RemoveHandle(FerryHandle handle);

  // Blocks until an event or a handle is ready. Returns at once if the set is empty. The result has
  // at most one event and `max_handles` handles. If more events or handles stay ready, the next
  // calls return them in turn.
  Ready Wait(size_t max_handles);

 private:
  class Handles;

  const base::scoped_refptr<Handles> handles_;
  const ScopedTrapHandle trap_;
  std::vector<base::WaitableEvent*> events_;
  size_t rotation_ = 0;
};

}  // namespace ferry

#endif  // FERRY_PUBLIC_WATCHERS_WAIT_SET_H_
