#ifndef BASE_CORE_TIME_TICKS_H_
#define BASE_CORE_TIME_TICKS_H_

#include "base/core/time_point.h"

namespace base {

// A point in time on the monotonic clock. The origin of this clock is unspecified.
class TimeTicks : public TimePoint<TimeTicks> {
 public:
  static TimeTicks Now();
  // Returns the present time, to be compared with the times at which delayed tasks are due.
  static TimeTicks NowForDeadlines();
  static constexpr bool IsHighResolution() { return true; }
};

// The functions that `TimeTicks::Now` and `TimeTicks::NowForDeadlines` call. Other functions may
// take their place before further threads are started.
using TimeTicksNowFunction = TimeTicks (*)();
extern TimeTicksNowFunction g_time_ticks_now_function;
extern TimeTicksNowFunction g_time_ticks_now_for_deadlines_function;

}  // namespace base

#endif  // BASE_CORE_TIME_TICKS_H_
