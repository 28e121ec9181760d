#ifndef BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_
#define BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_

#include <semaphore.h>

#include <atomic>

#include "base/core/time_delta.h"

namespace base {

// One thread of the scheduler sleeps on this flag while it has nothing to do, and other threads
// wake it. Unlike a `WaitableEvent`, the flag needs no file descriptor, so making it can't fail,
// and waiting doesn't count as a blocking call. Falling asleep and waking the thread take one
// system call each. If the thread doesn't sleep, there are none.
class WakeUpFlag {
 public:
  WakeUpFlag();
  ~WakeUpFlag();
  WakeUpFlag(const WakeUpFlag&) = delete;
  WakeUpFlag& operator=(const WakeUpFlag&) = delete;

  // Ends the current wait, or else the next one. The thread that waits may destroy the flag as soon
  // as it is woken, even if `Raise` hasn't returned yet.
  void Raise();

  // Waits until the flag is raised, and lowers it. Returns false if it times out.
  bool TimedWait(TimeDelta timeout);

 private:
  // `Raise` posts to the semaphore only if the flag isn't raised yet. So several calls of `Raise`
  // end only one wait.
  std::atomic<bool> is_raised_ = false;
  sem_t raises_;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_
