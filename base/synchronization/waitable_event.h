#ifndef BASE_SYNCHRONIZATION_WAITABLE_EVENT_H_
#define BASE_SYNCHRONIZATION_WAITABLE_EVENT_H_

#include <stddef.h>

#include <atomic>
#include <span>

#include "base/core/location.h"
#include "base/core/scoped_fd.h"
#include "base/core/time_delta.h"

namespace base {

// An event that threads can wait for. If it is signalled twice before a thread waits, this counts
// as one signal. A thread whose wait ends sees everything that other threads have written before
// they called `Signal`.
//
// Thread-safe. A thread may destroy the event as soon as its wait has returned, even if the call of
// `Signal` that ended the wait hasn't returned yet.
//
// Each event uses a file descriptor. If the process has no file descriptors left, the constructor
// ends the process.
class WaitableEvent {
 public:
  enum class ResetPolicy {
    // The event stays signalled until `Reset` is called, no matter how many threads wait for it.
    kManual,
    // Each signal ends only one wait, or makes `IsSignaled` return true only once.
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

  // Returns whether the event is signalled. An event with the policy kAutomatic is reset by this.
  bool IsSignaled();

  void Wait(const Location& from_here = Location::Current()) {
    TimedWait(TimeDelta::Max(), from_here);
  }

  // Returns false if the event isn't signalled within `timeout`. Doesn't block if `timeout` isn't
  // positive.
  bool TimedWait(TimeDelta timeout, const Location& from_here = Location::Current());

  // Waits until at least one of the events is signalled, and returns its index. If several events
  // are signalled, returns the lowest index, and the other events stay signalled.
  static size_t WaitMany(std::span<WaitableEvent* const> events);

  // After this call, `Wait` and `TimedWait` don't count as blocking calls. Use this if a thread
  // waits for the event only when it has nothing to do.
  void DeclareOnlyUsedWhileIdle() { only_used_while_idle_ = true; }

 private:
  bool WaitUntil(TimeDelta deadline);

  const ResetPolicy reset_policy_;
  bool only_used_while_idle_ = false;
  // If this is false, the event is probably not signalled. Then `TimedWait` starts to wait without
  // checking the event first, which saves a system call. The flag can also be false for a signalled
  // event, if `Signal` was called while another thread took the previous signal.
  //
  // The flag also makes sure that a thread whose wait ends sees what was written before `Signal`.
  std::atomic<bool> maybe_signaled_ = false;
  const ScopedFD fd_;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_WAITABLE_EVENT_H_
