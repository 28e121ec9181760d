#ifndef BASE_TASK_CURRENT_TASK_PRIORITY_H_
#define BASE_TASK_CURRENT_TASK_PRIORITY_H_

#include <utility>

#include "base/task/task_traits.h"

namespace base {

// Says for a scope how urgent the task is that this thread runs.
class [[nodiscard]] ScopedSetTaskPriority {
 public:
  explicit ScopedSetTaskPriority(TaskPriority priority)
      : outer_(std::exchange(t_current, priority)) {}
  ~ScopedSetTaskPriority() { t_current = outer_; }
  ScopedSetTaskPriority(const ScopedSetTaskPriority&) = delete;
  ScopedSetTaskPriority& operator=(const ScopedSetTaskPriority&) = delete;

 private:
  friend TaskPriority GetTaskPriorityForCurrentThread();

  constinit static inline thread_local TaskPriority t_current = TaskPriority::kUserBlocking;
  const TaskPriority outer_;
};

// That of the pool's task which runs on this thread; kUserBlocking outside of one.
inline TaskPriority GetTaskPriorityForCurrentThread() { return ScopedSetTaskPriority::t_current; }

}  // namespace base

#endif  // BASE_TASK_CURRENT_TASK_PRIORITY_H_
