#ifndef BASE_TASK_DELAY_POLICY_H_
#define BASE_TASK_DELAY_POLICY_H_

#include <stdint.h>

#include "base/core/time_ticks.h"

namespace base {

// How exactly a delayed task wants its run time. Tasks that tolerate some leeway can share a
// wake-up of the thread.
enum class DelayPolicy : int32_t {
  // Up to the leeway late, never early.
  kFlexibleNoSooner = 0,
  // Up to the leeway early, never late.
  kFlexiblePreferEarly = 1,
  // Neither.
  kPrecise = 2,
};

// What delayed tasks get.
inline constexpr TimeDelta kDefaultTaskLeeway = Milliseconds(8);

constexpr TimeTicks EarliestRunTime(TimeTicks run_time, TimeDelta leeway, DelayPolicy policy) {
  return policy == DelayPolicy::kFlexiblePreferEarly ? run_time - leeway : run_time;
}

constexpr TimeTicks LatestRunTime(TimeTicks run_time, TimeDelta leeway, DelayPolicy policy) {
  return policy == DelayPolicy::kFlexibleNoSooner ? run_time + leeway : run_time;
}

}  // namespace base

#endif  // BASE_TASK_DELAY_POLICY_H_
