#ifndef BASE_CORE_TIME_TICKS_H_
#define BASE_CORE_TIME_TICKS_H_

#include "base/core/time_point.h"

namespace base {

// A moment of the monotonic clock, whose origin is unspecified.
class TimeTicks : public TimePoint<TimeTicks> {
 public:
  static TimeTicks Now();
  // For the times at which delayed work is due.
  static TimeTicks NowForDeadlines();
  static constexpr bool IsHighResolution() { return true; }
};

// The clocks behind `TimeTicks::Now` and `TimeTicks::NowForDeadlines`. They can be replaced as a
// whole, before other threads run.
using TimeTicksNowFunction = TimeTicks (*)();
extern TimeTicksNowFunction g_time_ticks_now_function;
extern TimeTicksNowFunction g_time_ticks_now_for_deadlines_function;

}  // namespace base

#endif  // BASE_CORE_TIME_TICKS_H_
