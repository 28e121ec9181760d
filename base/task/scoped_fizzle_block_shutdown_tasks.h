#ifndef BASE_TASK_SCOPED_FIZZLE_BLOCK_SHUTDOWN_TASKS_H_
#define BASE_TASK_SCOPED_FIZZLE_BLOCK_SHUTDOWN_TASKS_H_

namespace base {

// While an object of this class exists, the current thread can't make the thread pool's shutdown
// take longer: if the pool is shutting down, it refuses all tasks that this thread posts, even
// `kBlockShutdown` tasks.
class [[nodiscard]] ScopedFizzleBlockShutdownTasks {
 public:
  ScopedFizzleBlockShutdownTasks();
  ~ScopedFizzleBlockShutdownTasks();
  ScopedFizzleBlockShutdownTasks(const ScopedFizzleBlockShutdownTasks&) = delete;
  ScopedFizzleBlockShutdownTasks& operator=(const ScopedFizzleBlockShutdownTasks&) = delete;

  // Returns whether an object of this class exists on the current thread. Called by the thread
  // pool.
  static bool IsActive();
};

}  // namespace base

#endif  // BASE_TASK_SCOPED_FIZZLE_BLOCK_SHUTDOWN_TASKS_H_
