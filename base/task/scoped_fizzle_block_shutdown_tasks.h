#ifndef BASE_TASK_SCOPED_FIZZLE_BLOCK_SHUTDOWN_TASKS_H_
#define BASE_TASK_SCOPED_FIZZLE_BLOCK_SHUTDOWN_TASKS_H_

namespace base {

// While an object of this class exists, and the thread pool is shutting down, the pool refuses all
// tasks that the current thread posts: even `kBlockShutdown` tasks, for which shutdown would have
// to wait.
class [[nodiscard]] ScopedFizzleBlockShutdownTasks {
 public:
  ScopedFizzleBlockShutdownTasks();
  ~ScopedFizzleBlockShutdownTasks();
  ScopedFizzleBlockShutdownTasks(const ScopedFizzleBlockShutdownTasks&) = delete;
  ScopedFizzleBlockShutdownTasks& operator=(const ScopedFizzleBlockShutdownTasks&) = delete;

  // Returns whether the current thread has such an object. Called by the thread pool.
  static bool IsActive();
};

}  // namespace base

#endif  // BASE_TASK_SCOPED_FIZZLE_BLOCK_SHUTDOWN_TASKS_H_
