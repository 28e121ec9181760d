#ifndef BASE_SCHEDULER_THREAD_POOL_SCOPED_TASK_ENVIRONMENT_H_
#define BASE_SCHEDULER_THREAD_POOL_SCOPED_TASK_ENVIRONMENT_H_

#include <optional>

#include "base/scheduler/thread_pool/pooled_task.h"
#include "base/task/current_task_priority.h"
#include "base/task/scoped_fizzle_block_shutdown_tasks.h"
#include "base/task/single_thread_task_runner.h"
#include "base/threading/sequence_local_storage.h"
#include "base/threading/thread_restrictions.h"

namespace base {

// Prepares the current thread for running or destroying `task`: for the lifetime of this object,
// the current sequence, its local storage, the default task runner, the priority and the thread
// restrictions are those of the task. This also works on a thread that has a sequence of its own,
// such as the main thread when it destroys the remaining tasks of the pool.
class [[nodiscard]] ScopedTaskEnvironment {
 public:
  explicit ScopedTaskEnvironment(const PooledTask& task);

 private:
  const TaskScope task_scope_;
  const ScopedSetTaskPriority priority_;
  const ScopedSetTaskThreadType thread_type_;
  // The sequence-local storage for a task that belongs to no sequence.
  SequenceLocalStorageMap own_storage_;
  const ScopedSetSequenceLocalStorageMapForCurrentThread storage_;
  std::optional<ScopedDisallowSingleton> disallow_singleton_;
  std::optional<ScopedFizzleBlockShutdownTasks> fizzle_;
  std::optional<ScopedDisallowBlocking> disallow_blocking_;
  std::optional<ScopedDisallowBaseSyncPrimitives> disallow_base_sync_primitives_;
  // If the current thread has default task runners of its own, this hides them from the task.
  const SingleThreadTaskRunner::CurrentDefaultHandle single_thread_default_;
  std::optional<SequencedTaskRunner::CurrentDefaultHandle> default_runner_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_SCOPED_TASK_ENVIRONMENT_H_
