#ifndef BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_
#define BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_

#include <semaphore.h>

#include <atomic>

#include "base/core/time_delta.h"

namespace base {

// What one thread of the scheduler sleeps on while it has nothing to do. Unlike a `WaitableEvent`
// it needs no descriptor, so it can always be made, and waiting doesn't count as blocking. To sleep
// and to wake the sleeper are one system call each; a flag that nobody sleeps on costs none.
class WakeUpFlag {
 public:
  WakeUpFlag();
  ~WakeUpFlag();
  WakeUpFlag(const WakeUpFlag&) = delete;
  WakeUpFlag& operator=(const WakeUpFlag&) = delete;

  // Ends the current wait, or the next. The waiter may destroy the flag at once.
  void Raise();

  // Lowers the flag again. False when the time was up first.
  bool TimedWait(TimeDelta timeout);

 private:
  // Only who raises a lowered flag posts, so that many raises end one wait.
  std::atomic<bool> is_raised_ = false;
  sem_t raises_;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_WAKE_UP_FLAG_H_
