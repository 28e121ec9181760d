/*
 * Reads the CPU time of the calling thread through a function pointer set at compile time.
 */
#include "base/time/thread_ticks.h"

#include <time.h>

namespace base {

constinit ThreadTicksNowFunction g_thread_ticks_now_function = [] {
  return ThreadTicks() + ReadSystemClock(CLOCK_THREAD_CPUTIME_ID);
};

ThreadTicks ThreadTicks::Now() { return g_thread_ticks_now_function(); }

}  // namespace base
