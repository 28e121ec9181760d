#ifndef BASE_PROFILER_PERIODIC_SAMPLING_SCHEDULER_H_
#define BASE_PROFILER_PERIODIC_SAMPLING_SCHEDULER_H_

#include "base/core/time_ticks.h"

namespace base {

// Spreads collections of one length over time so that they take this fraction of it: each period
// has one, whole, at a random place.
class PeriodicSamplingScheduler {
 public:
  PeriodicSamplingScheduler(TimeDelta sampling_duration, double fraction, TimeTicks start_time)
      : period_duration_(sampling_duration / fraction),
        sampling_duration_(sampling_duration),
        period_start_(start_time) {}
  virtual ~PeriodicSamplingScheduler() = default;

  // Each call answers for the next period, which doesn't begin before now.
  virtual TimeDelta GetTimeToNextCollection();

 protected:
  virtual double RandDouble() const;
  virtual TimeTicks Now() const;

 private:
  const TimeDelta period_duration_;
  const TimeDelta sampling_duration_;
  TimeTicks period_start_;
};

}  // namespace base

#endif  // BASE_PROFILER_PERIODIC_SAMPLING_SCHEDULER_H_
