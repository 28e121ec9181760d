#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_WAKE_UP_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_WAKE_UP_H_

#include "base/core/time_ticks.h"
#include "base/task/delay_policy.h"

namespace base::sequence_manager {

// The time at which a task queue or the whole thread has to wake up for delayed tasks. If `time` is
// null, there are tasks to run now.
struct WakeUp {
  TimeTicks time;
  TimeDelta leeway;
  DelayPolicy delay_policy = DelayPolicy::kFlexibleNoSooner;

  bool is_immediate() const { return time.is_null(); }
  TimeTicks earliest_time() const { return EarliestRunTime(time, leeway, delay_policy); }
  TimeTicks latest_time() const { return LatestRunTime(time, leeway, delay_policy); }

  friend bool operator==(const WakeUp&, const WakeUp&) = default;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_WAKE_UP_H_
