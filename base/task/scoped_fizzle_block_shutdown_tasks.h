#ifndef BASE_TASK_SCOPED_FIZZLE_BLOCK_SHUTDOWN_TASKS_H_
#define BASE_TASK_SCOPED_FIZZLE_BLOCK_SHUTDOWN_TASKS_H_

namespace base {

// Once the thread pool is shutting down, it quietly refuses what this thread posts in the scope,
// even tasks that shutdown would wait for.
class [[nodiscard]] ScopedFizzleBlockShutdownTasks {
 public:
  ScopedFizzleBlockShutdownTasks();
  ~ScopedFizzleBlockShutdownTasks();
  ScopedFizzleBlockShutdownTasks(const ScopedFizzleBlockShutdownTasks&) = delete;
  ScopedFizzleBlockShutdownTasks& operator=(const ScopedFizzleBlockShutdownTasks&) = delete;

  // Whether the current thread is in such a scope. For the pool.
  static bool IsActive();
};

}  // namespace base

#endif  // BASE_TASK_SCOPED_FIZZLE_BLOCK_SHUTDOWN_TASKS_H_
