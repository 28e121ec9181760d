/*
 * Reads system clocks, by default the monotonic one for `TimeTicks`, and converts durations for
 * system calls and streams.
 */
#include "base/core/time_ticks.h"

#include <time.h>

#include <ostream>

namespace base {
namespace {

TimeTicks ReadMonotonicClock() { return TimeTicks() + ReadSystemClock(CLOCK_MONOTONIC); }

}  // namespace

constinit TimeTicksNowFunction g_time_ticks_now_function = &ReadMonotonicClock;
// This goes through `Now`, so replacing the function above changes deadlines as well.
constinit TimeTicksNowFunction g_time_ticks_now_for_deadlines_function = &TimeTicks::Now;

TimeTicks TimeTicks::Now() { return g_time_ticks_now_function(); }

TimeTicks TimeTicks::NowForDeadlines() { return g_time_ticks_now_for_deadlines_function(); }

TimeDelta ReadSystemClock(clockid_t clock) {
  timespec now;
  CHECK(clock_gettime(clock, &now) == 0);
  // Rounds down to whole microseconds: 1999 ns count as 1.
  return Seconds(now.tv_sec) + Microseconds(now.tv_nsec / 1000);
}

timespec TimeDelta::ToTimeSpec() const {
  if (is_negative()) return {};
  // For example, 1500000 microseconds become 1 s and 500000000 ns.
  return {.tv_sec = is_max() ? kMax : InSeconds(), .tv_nsec = microseconds_ % 1000000 * 1000};
}

std::ostream& operator<<(std::ostream& out, TimeDelta delta) {
  return out << delta.InSecondsF() << " s";
}

}  // namespace base
