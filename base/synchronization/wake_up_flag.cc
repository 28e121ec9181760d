#include "base/synchronization/wake_up_flag.h"

#include <errno.h>

#include <algorithm>

#include "base/core/time_point.h"
#include "base/diagnostics/check_error.h"

namespace base {
namespace {

// Waits for the semaphore. Returns 0, or -1 with errno set.
int Take(sem_t* semaphore, TimeDelta deadline) {
  // Without a time limit, sem_wait() is faster: the kernel doesn't have to set a timer.
  if (deadline.is_max()) return sem_wait(semaphore);
  const timespec time = deadline.ToTimeSpec();
  return sem_clockwait(semaphore, CLOCK_MONOTONIC, &time);
}

}  // namespace

WakeUpFlag::WakeUpFlag() { PCHECK(sem_init(&raises_, /*pshared=*/0, 0) == 0); }

WakeUpFlag::~WakeUpFlag() { sem_destroy(&raises_); }

void WakeUpFlag::Raise() {
  if (!is_raised_.exchange(true)) PCHECK(sem_post(&raises_) == 0);
}

bool WakeUpFlag::TimedWait(TimeDelta timeout) {
  const TimeDelta deadline = ReadSystemClock(CLOCK_MONOTONIC) + std::max(timeout, TimeDelta());
  while (Take(&raises_, deadline) != 0) {
    if (errno == ETIMEDOUT) return false;
    PCHECK(errno == EINTR);
  }
  // This must be an exchange, not a plain store. With an exchange, this thread sees what other
  // threads have written before any call of `Raise`, and not only before the first one.
  return is_raised_.exchange(false);
}

}  // namespace base
