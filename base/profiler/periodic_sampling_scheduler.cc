/*
 * Picks a random start within the current period, then moves on to the next period.
 */
#include "base/profiler/periodic_sampling_scheduler.h"

#include <algorithm>

#include "base/system/random.h"

namespace base {

TimeDelta PeriodicSamplingScheduler::GetTimeToNextCollection() {
  const TimeTicks now = Now();
  period_start_ = std::max(period_start_, now);
  // With a period of 10 s and a sampling duration of 1 s, a random number of 0.5 gives 4.5 s. The
  // start stays below 9 s, so the collection ends within its period.
  const TimeTicks next = period_start_ + (period_duration_ - sampling_duration_) * RandDouble();
  period_start_ += period_duration_;
  return next - now;
}

double PeriodicSamplingScheduler::RandDouble() const { return base::RandDouble(); }

TimeTicks PeriodicSamplingScheduler::Now() const { return TimeTicks::Now(); }

}  // namespace base
