#ifndef BASE_TASK_CURRENT_TASK_PRIORITY_H_
#define BASE_TASK_CURRENT_TASK_PRIORITY_H_

#include <utility>

#include "base/task/task_traits.h"

namespace base {

// Sets the result of `GetTaskPriorityForCurrentThread` for the lifetime of this object. The thread
// pool makes such an object for each task that it runs.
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

// Returns the priority of the task that the thread pool is running on this thread, or kUserBlocking
// if there is none.
inline TaskPriority GetTaskPriorityForCurrentThread() { return ScopedSetTaskPriority::t_current; }

}  // namespace base

#endif  // BASE_TASK_CURRENT_TASK_PRIORITY_H_
