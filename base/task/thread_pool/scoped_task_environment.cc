/*
 * Prepares a thread for a task of the given sequence, setting its token, priority, storage and
 * default runner, and restricting what the traits don't allow.
 */
#include "base/task/thread_pool/scoped_task_environment.h"

namespace base {

ScopedTaskEnvironment::ScopedTaskEnvironment(Sequence& sequence)
    : task_scope_(sequence.token()),
      thread_type_(sequence.priority()),
      storage_(&sequence.storage()),
      no_outer_default_(SingleThreadTaskRunner::OverrideCurrentDefault(nullptr)) {
  const TaskTraits& traits = sequence.traits();
  // Shutdown doesn't wait for such a task, so it could otherwise use singletons while they are
  // being destroyed.
  if (traits.shutdown_behavior() == TaskShutdownBehavior::kContinueOnShutdown) {
    disallow_singleton_.emplace();
    fizzle_.emplace();
  }
  if (!traits.may_block()) disallow_blocking_.emplace();
  if (!traits.with_base_sync_primitives()) disallow_base_sync_primitives_.emplace();
  if (sequence.runner()) default_runner_.emplace(sequence.runner());
}

}  // namespace base
