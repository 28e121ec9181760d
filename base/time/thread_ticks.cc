#include "base/time/thread_ticks.h"

#include <time.h>

namespace base {

ThreadTicks ThreadTicks::Now() { return ThreadTicks() + ReadSystemClock(CLOCK_THREAD_CPUTIME_ID); }

}  // namespace base
