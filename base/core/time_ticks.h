#ifndef BASE_CORE_TIME_TICKS_H_
#define BASE_CORE_TIME_TICKS_H_

#include "base/core/time_point.h"

namespace base {

// A point in time on the monotonic clock. The origin of this clock is unspecified.
class TimeTicks : public TimePoint<TimeTicks> {
 public:
  static TimeTicks Now();
  // Returns the present time, for comparisons with the due times of delayed tasks.
  static TimeTicks NowForDeadlines();
  static constexpr bool IsHighResolution() { return true; }
};

// The functions that `TimeTicks::Now` and `TimeTicks::NowForDeadlines` call. They can be replaced,
// but only before other threads are started.
using TimeTicksNowFunction = TimeTicks (*)();
extern TimeTicksNowFunction g_time_ticks_now_function;
extern TimeTicksNowFunction g_time_ticks_now_for_deadlines_function;

}  // namespace base

#endif  // BASE_CORE_TIME_TICKS_H_
