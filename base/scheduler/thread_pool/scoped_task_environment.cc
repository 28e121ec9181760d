#include "base/scheduler/thread_pool/scoped_task_environment.h"

#include "base/scheduler/thread_pool/pooled_sequenced_task_runner.h"

namespace base {

ScopedTaskEnvironment::ScopedTaskEnvironment(const PooledTask& task)
    : task_scope_(task.token),
      // Converts `task.priority` to a `TaskPriority`. The priority in the traits may be out of
      // date, because `UpdatePriority` doesn't change the traits. But if the traits contain a
      // `ThreadType`, `task.priority` was computed from that type, and can't be converted.
      priority_(task.traits.importance() ? task.traits.priority()
                                         : static_cast<TaskPriority>(task.priority)),
      thread_type_(task.priority),
      storage_(task.sequence ? &task.sequence->storage() : &own_storage_),
      single_thread_default_(SingleThreadTaskRunner::OverrideCurrentDefault(
          task.sequence && task.sequence->worker() ? task.sequence : nullptr)) {
  if (task.traits.shutdown_behavior() == TaskShutdownBehavior::kContinueOnShutdown) {
    disallow_singleton_.emplace();
    fizzle_.emplace();
  }
  if (!task.traits.may_block()) disallow_blocking_.emplace();
  if (!task.traits.with_base_sync_primitives()) disallow_base_sync_primitives_.emplace();
  if (task.sequence && !task.sequence->worker()) default_runner_.emplace(task.sequence);
}

}  // namespace base
