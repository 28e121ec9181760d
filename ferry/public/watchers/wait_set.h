#ifndef FERRY_PUBLIC_WATCHERS_WAIT_SET_H_
#define FERRY_PUBLIC_WATCHERS_WAIT_SET_H_

#include <stddef.h>

#include <vector>

#include "base/memory/ref_counted.h"
#include "base/synchronization/waitable_event.h"
#include "ferry/public/system/handle.h"

namespace ferry {

// Waits for any of several handles and events, none of which it owns. Used by one sequence.
class WaitSet {
 public:
  struct ReadyHandle {
    FerryHandle handle;
    // kOk, kFailedPrecondition when the signals will never come, or kCancelled when the handle was
    // closed, which also takes it out of the set.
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

  // kAlreadyExists for what is in the set, kNotFound for what isn't.
  FerryResult AddEvent(base::WaitableEvent* event);
  FerryResult RemoveEvent(base::WaitableEvent* event);
  FerryResult AddHandle(FerryHandle handle, Signals signals);
  // No later wait reports the handle.
  FerryResult RemoveHandle(FerryHandle handle);

  // Blocks until something is ready, unless the set is empty, and answers at most one event and
  // `max_handles` handles. Those that stay ready take turns.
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
