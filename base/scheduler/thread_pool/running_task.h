#ifndef BASE_SCHEDULER_THREAD_POOL_RUNNING_TASK_H_
#define BASE_SCHEDULER_THREAD_POOL_RUNNING_TASK_H_

#include <stddef.h>

#include <optional>

#include "base/scheduler/thread_pool/pooled_task.h"

// With these classes, a `ThreadGroup` counts its running tasks. The lock of the group guards all of
// their objects.
namespace base {

// The number of tasks that may run at once, and the number of tasks that are running. A task can be
// excused from the limit, for instance while it is blocked. Then one more task may run at the same
// time.
struct TaskLimit {
  // The limit, plus one for each excused task.
  size_t max = 0;
  size_t running = 0;
  // The number of running tasks that are blocked but not excused.
  size_t blocked = 0;
};

// Counts a running task in `limit` for as long as the slot exists.
class TaskSlot {
 public:
  explicit TaskSlot(TaskLimit& limit) : limit_(limit) { ++limit_.running; }
  TaskSlot(const TaskSlot&) = delete;
  TaskSlot& operator=(const TaskSlot&) = delete;
  ~TaskSlot() {
    SetExcused(false);
    SetBlocked(false);
    --limit_.running;
  }

  void SetBlocked(bool blocked) {
    if (!excused_) limit_.blocked += blocked - blocked_;
    blocked_ = blocked;
  }
  void SetExcused(bool excused) {
    limit_.max += excused - excused_;
    if (blocked_) limit_.blocked -= excused - excused_;
    excused_ = excused;
  }

 private:
  TaskLimit& limit_;
  bool blocked_ = false;
  bool excused_ = false;
};

class RunningTask {
 public:
  // Counts the task in `limit`. If it is a best-effort task, also counts it in `best_effort_limit`.
  RunningTask(const PooledTask& task, TaskLimit& limit, TaskLimit& best_effort_limit)
      : shutdown_behavior(task.traits.shutdown_behavior()), slot_(limit) {
    if (task.priority == ThreadType::kBackground) best_effort_slot_.emplace(best_effort_limit);
  }

  // The time since which the task has been blocked. Null if it isn't blocked.
  TimeTicks blocked_since() const { return blocked_since_; }
  void SetBlockedSince(TimeTicks time) {
    blocked_since_ = time;
    slot_.SetBlocked(!time.is_null());
    if (best_effort_slot_) best_effort_slot_->SetBlocked(!time.is_null());
  }

  void SetExcused(bool excused) {
    slot_.SetExcused(excused);
    if (best_effort_slot_) best_effort_slot_->SetExcused(excused);
  }
  // Excuses the task from the general limit, but not from the limit for best-effort tasks. So one
  // more task may run at the same time, but not one more best-effort task.
  void ExcuseFromGeneralLimit() { slot_.SetExcused(true); }

  const TaskShutdownBehavior shutdown_behavior;
  // Set if shutdown waits for this task, because it was already running when shutdown started.
  ShutdownBlocker shutdown_blocker;

 private:
  TimeTicks blocked_since_;
  TaskSlot slot_;
  std::optional<TaskSlot> best_effort_slot_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_RUNNING_TASK_H_
