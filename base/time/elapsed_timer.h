#ifndef BASE_TIME_ELAPSED_TIMER_H_
#define BASE_TIME_ELAPSED_TIMER_H_

#include "base/core/time_ticks.h"

namespace base {

// Measures the time since its construction.
class ElapsedTimer {
 public:
  TimeDelta Elapsed() const { return TimeTicks::Now() - start_; }

 private:
  const TimeTicks start_ = TimeTicks::Now();
};

}  // namespace base

#endif  // BASE_TIME_ELAPSED_TIMER_H_
