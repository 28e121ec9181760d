#ifndef BASE_TASK_PENDING_TASK_H_
#define BASE_TASK_PENDING_TASK_H_

#include <stdint.h>

#include <array>

#include "base/core/location.h"
#include "base/core/time_ticks.h"
#include "base/functional/callback.h"
#include "base/task/delay_policy.h"

namespace base {

// What every posted task is, whichever queue it waits in: the callback, where it was posted
// from and when it may run. Movable only.
struct PendingTask {
  PendingTask() = default;
  PendingTask(const Location& posted_from, OnceClosure task, TimeTicks queue_time = TimeTicks(),
              TimeTicks delayed_run_time = TimeTicks(), TimeDelta leeway = TimeDelta(),
              DelayPolicy delay_policy = DelayPolicy::kFlexibleNoSooner)
      : task(std::move(task)),
        posted_from(posted_from),
        queue_time(queue_time),
        delayed_run_time(delayed_run_time),
        leeway(leeway),
        delay_policy(delay_policy) {}
  PendingTask(PendingTask&&) = default;
  PendingTask& operator=(PendingTask&&) = default;

  // The delayed run time, or the time at which an immediate task was queued.
  TimeTicks GetDesiredExecutionTime() const {
    return delayed_run_time.is_null() ? queue_time : delayed_run_time;
  }
  TimeTicks earliest_delayed_run_time() const {
    return EarliestRunTime(delayed_run_time, leeway, delay_policy);
  }
  TimeTicks latest_delayed_run_time() const {
    return LatestRunTime(delayed_run_time, leeway, delay_policy);
  }

  OnceClosure task;
  Location posted_from;

  // Null when it was not recorded.
  TimeTicks queue_time;
  // Null for an immediate task.
  TimeTicks delayed_run_time;
  TimeDelta leeway;
  DelayPolicy delay_policy = DelayPolicy::kFlexibleNoSooner;

  // The IPC message during which the task was posted, if any.
  uint32_t ipc_hash = 0;
  const char* ipc_interface_name = nullptr;

  // The places that posted the task which posted this one, and so on; the flag says that there
  // were more. Filled by the task annotator, for crash reports.
  std::array<const void*, 4> task_backtrace = {};

  // Orders tasks of one queue; wraps around.
  int32_t sequence_num = 0;

  bool task_backtrace_overflow = false;
};

}  // namespace base

#endif  // BASE_TASK_PENDING_TASK_H_
