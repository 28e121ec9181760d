#ifndef BASE_SYNCHRONIZATION_WAITABLE_EVENT_H_
#define BASE_SYNCHRONIZATION_WAITABLE_EVENT_H_

#include <stddef.h>

#include <atomic>
#include <span>

#include "base/core/location.h"
#include "base/core/scoped_fd.h"
#include "base/core/time_delta.h"

namespace base {

// An event that threads wait for. Signalling it twice before anybody waits counts once. What a
// thread did before `Signal` is seen by the threads that this wakes.
//
// Any thread may call anything. The event may be destroyed as soon as a wait has returned, even
// if the `Signal` that ended the wait is still on its way out.
//
// Uses one descriptor; when there are none left, the process ends.
class WaitableEvent {
 public:
  enum class ResetPolicy {
    // Stays signalled, for any number of waiters, until `Reset`.
    kManual,
    // Each signal ends one wait, or makes one `IsSignaled` true.
    kAutomatic,
  };
  enum class InitialState { kSignaled, kNotSignaled };

  explicit WaitableEvent(ResetPolicy reset_policy = ResetPolicy::kManual,
                         InitialState initial_state = InitialState::kNotSignaled);
  WaitableEvent(const WaitableEvent&) = delete;
  WaitableEvent& operator=(const WaitableEvent&) = delete;
  ~WaitableEvent();

  // Never blocks.
  void Signal();
  void Reset();

  // Takes the signal of an automatic event.
  bool IsSignaled();

  void Wait(const Location& from_here = Location::Current()) {
    TimedWait(TimeDelta::Max(), from_here);
  }

  // False when the time is up and the event was not signalled. Doesn't block without a positive
  // `timeout`.
  bool TimedWait(TimeDelta timeout, const Location& from_here = Location::Current());

  // Waits until one of the events is signalled and returns the lowest index of those that are.
  // Only that event's signal is taken.
  static size_t WaitMany(std::span<WaitableEvent* const> events);

  // For the event that a thread without work sleeps on: waiting for it doesn't count as blocking.
  void DeclareOnlyUsedWhileIdle() { only_used_while_idle_ = true; }

 private:
  bool WaitUntil(TimeDelta deadline);

  const ResetPolicy reset_policy_;
  bool only_used_while_idle_ = false;
  // Orders memory. Also saves asking the descriptor, but misses a signal that comes while somebody
  // takes the previous one.
  std::atomic<bool> maybe_signaled_ = false;
  const ScopedFD fd_;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_WAITABLE_EVENT_H_
