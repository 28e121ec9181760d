#ifndef BASE_TASK_THREAD_POOL_TASK_LIMIT_H_
#define BASE_TASK_THREAD_POOL_TASK_LIMIT_H_

#include <stddef.h>

namespace base {

// How many tasks of a thread group may run at once. Guarded by the group's lock, like `TaskSlot`.
struct TaskLimit {
  // Includes one more for each excused task.
  size_t max = 0;
  size_t running = 0;
  // Running tasks that are blocked and not excused.
  size_t blocked = 0;
};

// The place of one running task under a limit. A task can be excused, so that another one may run
// beside it.
class TaskSlot {
 public:
  explicit TaskSlot(TaskLimit& limit) : limit_(limit) { ++limit_.running; }
  TaskSlot(const TaskSlot&) = delete;
  TaskSlot& operator=(const TaskSlot&) = delete;
  ~TaskSlot() {
    TakeExcuseBack();
    SetBlocked(false);
    --limit_.running;
  }

  void SetBlocked(bool blocked) {
    if (!excused_) limit_.blocked += blocked - blocked_;
    blocked_ = blocked;
  }

  void Excuse() {
    if (excused_) return;
    limit_.blocked -= blocked_;
    ++limit_.max;
    excused_ = true;
  }
  void TakeExcuseBack() {
    if (!excused_) return;
    excused_ = false;
    --limit_.max;
    limit_.blocked += blocked_;
  }

 private:
  TaskLimit& limit_;
  bool blocked_ = false;
  bool excused_ = false;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_TASK_LIMIT_H_
