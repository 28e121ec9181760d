/*
 * Waits with ppoll() until a fixed deadline.
 */
#include "base/synchronization/wait_until_readable.h"

#include <errno.h>

#include "base/core/time_point.h"
#include "base/diagnostics/check_error.h"

namespace base {

bool WaitUntilReadable(std::span<pollfd> fds, TimeDelta deadline) {
  while (true) {
    // ppoll() takes a duration, so the time left is computed anew after an interruption; reusing
    // the first value would extend the wait.
    const timespec remaining = (deadline - ReadSystemClock(CLOCK_MONOTONIC)).ToTimeSpec();
    const int ready = ppoll(fds.data(), fds.size(), &remaining, nullptr);
    PCHECK(ready >= 0 || errno == EINTR);
    if (ready >= 0) return ready > 0;
  }
}

}  // namespace base
