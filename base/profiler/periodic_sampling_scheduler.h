#ifndef BASE_PROFILER_PERIODIC_SAMPLING_SCHEDULER_H_
#define BASE_PROFILER_PERIODIC_SAMPLING_SCHEDULER_H_

#include "base/core/time_ticks.h"

namespace base {

// Decides when samples are collected. Every collection takes `sampling_duration`, and all
// collections together take `fraction` of the time. For this, time is divided into equal periods.
// Each period contains one whole collection, which begins at a random moment.
class PeriodicSamplingScheduler {
 public:
  PeriodicSamplingScheduler(TimeDelta sampling_duration, double fraction, TimeTicks start_time)
      : period_duration_(sampling_duration / fraction),
        sampling_duration_(sampling_duration),
        period_start_(start_time) {}
  virtual ~PeriodicSamplingScheduler() = default;

  // Returns how long to wait until the next collection. Must be called once for each collection,
  // since each call moves on to the next period. If the next period should already have begun, it
  // begins at the time of the call.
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
