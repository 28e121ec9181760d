/*
 * Hands each posted task to the pool's router together with the runner's own sequence, which is
 * what keeps the tasks in order.
 */
#include "base/task/thread_pool/pooled_sequenced_task_runner.h"

#include <utility>

namespace base {

// No reference to the runner exists yet at this point, so `Sequence` must only store `this`.
// Taking and releasing a reference there would delete the half-built runner.
PooledSequencedTaskRunner::PooledSequencedTaskRunner(const TaskTraits& traits,
                                                     scoped_refptr<TaskRouter> router)
    : router_(std::move(router)), sequence_(MakeRefCounted<Sequence>(traits, this)) {}

bool PooledSequencedTaskRunner::PostDelayedTask(const Location& from_here, OnceClosure task,
                                                TimeDelta delay) {
  return router_->PostDelayedTask(from_here, std::move(task), delay, sequence_);
}

// Tasks of the pool don't run inside each other anyway.
bool PooledSequencedTaskRunner::PostNonNestableDelayedTask(const Location& from_here,
                                                           OnceClosure task, TimeDelta delay) {
  return PostDelayedTask(from_here, std::move(task), delay);
}

bool PooledSequencedTaskRunner::PostDelayedTaskAt(const Location& from_here, OnceClosure task,
                                                  TimeTicks run_time, DelayPolicy policy) {
  // `run_time` is already absolute, so the task is built here instead of giving the router a
  // delay.
  return router_->PostTask(PendingTask(from_here, std::move(task), TimeTicks::Now(), run_time,
                                       kDefaultTaskLeeway, policy),
                           sequence_);
}

bool PooledSequencedTaskRunner::RunsTasksInCurrentSequence() const {
  // Compares sequence tokens, not threads, because the tasks of one sequence may run on different
  // workers.
  return sequence_->token() == SequenceToken::GetForCurrentThread();
}

}  // namespace base
