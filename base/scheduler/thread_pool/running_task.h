#ifndef BASE_SCHEDULER_THREAD_POOL_RUNNING_TASK_H_
#define BASE_SCHEDULER_THREAD_POOL_RUNNING_TASK_H_

#include <stddef.h>

#include <optional>

#include "base/scheduler/thread_pool/pooled_task.h"

// What a thread group knows about its running tasks. All of this is guarded by the group's lock.
namespace base {

// How many tasks may run at once.
struct TaskLimit {
  // Includes one more for each excused task.
  size_t max = 0;
  size_t running = 0;
  // Running tasks that are blocked and not excused.
  size_t blocked = 0;
};

// The place of a running task under a limit. When the task is excused another one may run beside
// it.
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
  // Best-effort tasks have a limit of their own beside the general one.
  RunningTask(const PooledTask& task, TaskLimit& limit, TaskLimit& best_effort_limit)
      : shutdown_behavior(task.traits.shutdown_behavior()), slot_(limit) {
    if (task.priority == ThreadType::kBackground) best_effort_slot_.emplace(best_effort_limit);
  }

  // Null while it isn't blocked.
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
  // Lets any task run beside it, but not another best-effort one.
  void ExcuseFromGeneralLimit() { slot_.SetExcused(true); }

  const TaskShutdownBehavior shutdown_behavior;
  // For a task that was running when shutdown started and is waited for.
  ShutdownBlocker shutdown_blocker;

 private:
  TimeTicks blocked_since_;
  TaskSlot slot_;
  std::optional<TaskSlot> best_effort_slot_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_RUNNING_TASK_H_
