#ifndef BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_
#define BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_

#include <semaphore.h>

#include <atomic>

#include "base/core/time_delta.h"

namespace base {

// A flag on which one thread sleeps while it has nothing to do, and which other threads raise to
// wake it. Unlike a `WaitableEvent`, the flag needs no file descriptor, so making it can't fail,
// and waiting doesn't count as a blocking call. Falling asleep and waking the thread take one
// system call each. If the thread is awake, `Raise` takes no system call.
class WakeUpFlag {
 public:
  WakeUpFlag();
  ~WakeUpFlag();
  WakeUpFlag(const WakeUpFlag&) = delete;
  WakeUpFlag& operator=(const WakeUpFlag&) = delete;

  // Raises the flag. This ends the current wait, or the next one if the thread isn't waiting. The
  // thread may destroy the flag as soon as its wait has ended, even if the call of `Raise` that
  // ended it hasn't returned yet.
  void Raise();

  // Waits until the flag is raised, and resets it. Returns false if that takes longer than
  // `timeout`.
  bool TimedWait(TimeDelta timeout);

 private:
  // `Raise` posts to the semaphore only if the flag isn't raised yet. So even if `Raise` is called
  // several times, only one wait ends.
  std::atomic<bool> is_raised_ = false;
  sem_t raises_;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_
