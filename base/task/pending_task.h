#ifndef BASE_TASK_PENDING_TASK_H_
#define BASE_TASK_PENDING_TASK_H_

#include <stdint.h>

#include <array>

#include "base/core/location.h"
#include "base/core/time_ticks.h"
#include "base/functional/callback.h"
#include "base/task/delay_policy.h"

namespace base {

// A posted task: the callback, the place in the code that has posted it, and the time at which it
// may run. The thread pool and the sequence manager derive types of their own from this one.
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

  // Returns the time at which the task is due. For a task without delay, this is the time at which
  // it was posted.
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

  // The time at which the task was posted. Null if that wasn't recorded.
  TimeTicks queue_time;
  // The time at which the task is due. Null for a task without delay.
  TimeTicks delayed_run_time;
  TimeDelta leeway;
  DelayPolicy delay_policy = DelayPolicy::kFlexibleNoSooner;

  // If the task was posted while an IPC message was handled, `ipc_interface_name` is the interface
  // of that message. At present, `ipc_hash` is always 0.
  uint32_t ipc_hash = 0;
  const char* ipc_interface_name = nullptr;

  // Shows in crash reports where the task comes from. If task A has posted task B, and B has posted
  // this task, the first element is the place in the code that posted B, and the second one is the
  // place that posted A. `TaskAnnotator` sets this.
  std::array<const void*, 4> task_backtrace = {};

  // The position of the task among all tasks of its thread or pool, in the order in which they were
  // posted. The number overflows after a while.
  int32_t sequence_num = 0;

  // Whether `task_backtrace` is too short for all the places.
  bool task_backtrace_overflow = false;
};

}  // namespace base

#endif  // BASE_TASK_PENDING_TASK_H_
