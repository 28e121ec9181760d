#include "base/time/thread_ticks.h"

#include <time.h>

namespace base {

ThreadTicks ThreadTicks::Now() {
  timespec used;
  CHECK(clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used) == 0);
  return ThreadTicks() + Seconds(used.tv_sec) + Microseconds(used.tv_nsec / 1000);
}

}  // namespace base
