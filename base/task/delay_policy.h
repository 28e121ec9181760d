#ifndef BASE_TASK_DELAY_POLICY_H_
#define BASE_TASK_DELAY_POLICY_H_

#include <stdint.h>

#include "base/core/time_ticks.h"

namespace base {

// How closely a delayed task must keep to its run time. Each delayed task has a leeway, a period by
// which it may run too late or too early. With this leeway, a thread can wake up once for several
// tasks.
enum class DelayPolicy : int32_t {
  // The task may run late by up to its leeway, but not early.
  kFlexibleNoSooner = 0,
  // The task may run early by up to its leeway, but not late.
  kFlexiblePreferEarly = 1,
  // The task should run exactly at its run time.
  kPrecise = 2,
};

inline constexpr TimeDelta kDefaultTaskLeeway = Milliseconds(8);

constexpr TimeTicks EarliestRunTime(TimeTicks run_time, TimeDelta leeway, DelayPolicy policy) {
  return policy == DelayPolicy::kFlexiblePreferEarly ? run_time - leeway : run_time;
}

constexpr TimeTicks LatestRunTime(TimeTicks run_time, TimeDelta leeway, DelayPolicy policy) {
  return policy == DelayPolicy::kFlexibleNoSooner ? run_time + leeway : run_time;
}

}  // namespace base

#endif  // BASE_TASK_DELAY_POLICY_H_
