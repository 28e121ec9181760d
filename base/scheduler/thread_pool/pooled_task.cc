/*
 * Builds the pool's tasks and works out their priority. A task with a sequence copies the traits,
 * priority and token of its task runner and holds a reference to it, while a task without one gets
 * a new token of its own.
 */
#include "base/scheduler/thread_pool/pooled_task.h"

#include <algorithm>
#include <utility>

#include "base/features.h"
#include "base/scheduler/thread_pool/pooled_sequenced_task_runner.h"

namespace base {

PooledTask::PooledTask() = default;
PooledTask::PooledTask(PendingTask&& task, const TaskTraits& traits)
    : PendingTask(std::move(task)),
      traits(traits),
      priority(PriorityForTraits(traits)),
      token(SequenceToken::Create()) {}
PooledTask::PooledTask(PendingTask&& task, PooledSequencedTaskRunner& sequence)
    : PendingTask(std::move(task)),
      traits(sequence.traits()),
      priority(sequence.priority()),
      token(sequence.token()),
      sequence(&sequence) {}
PooledTask::PooledTask(PooledTask&&) = default;
PooledTask& PooledTask::operator=(PooledTask&&) = default;
PooledTask::~PooledTask() = default;

PendingTask MakePendingTask(const Location& from_here, OnceClosure task, TimeDelta delay) {
  const TimeTicks now = TimeTicks::Now();
  // A null run time marks a task that is due at once.
  return PendingTask(from_here, std::move(task), now,
                     delay.is_positive() ? now + delay : TimeTicks(), kDefaultTaskLeeway);
}

// Depends on the calling thread unless the plain priority is used. For example, a thread at
// `kDefault` that asks for `kRealtime` gets `kDefault`.
ThreadType PriorityForTraits(const TaskTraits& traits) {
  if (traits.importance())
    return std::min(GetTaskThreadTypeForCurrentThread(), *traits.importance());
  if (!traits.priority_set_explicitly() && FeatureList::IsEnabled(kInheritTaskImportanceByDefault))
    return std::min(GetTaskThreadTypeForCurrentThread(), ThreadType::kDefault);
  return static_cast<ThreadType>(traits.priority());
}

}  // namespace base
