/*
 * Posts the tasks of one sequence to the router and keeps them from overlapping. Each task gets a
 * reference to this object and goes through `router_`. When it is due, the pool calls `PushTask`,
 * and after each finished task `NextTask`. Both use `is_in_pool_` under `lock_` to let one task at
 * a time into the pool.
 */
#include "base/scheduler/thread_pool/pooled_sequenced_task_runner.h"

#include <utility>

#include "base/scheduler/thread_pool/task_router.h"

namespace base {

PooledSequencedTaskRunner::PooledSequencedTaskRunner(const TaskTraits& traits,
                                                     scoped_refptr<TaskRouter> router,
                                                     scoped_refptr<SingleThreadWorker> worker)
    : router_(std::move(router)),
      worker_(std::move(worker)),
      traits_(traits),
      priority_(PriorityForTraits(traits)) {}

PooledSequencedTaskRunner::~PooledSequencedTaskRunner() {
  if (worker_) worker_->OnRunnerGone();
}

bool PooledSequencedTaskRunner::PostDelayedTask(const Location& from_here, OnceClosure task,
                                                TimeDelta delay) {
  return router_->PostTask(PooledTask(MakePendingTask(from_here, std::move(task), delay), *this));
}

// Tasks of the pool never run in nested run loops. So all tasks can be posted in the same way.
bool PooledSequencedTaskRunner::PostNonNestableDelayedTask(const Location& from_here,
                                                           OnceClosure task, TimeDelta delay) {
  return PostDelayedTask(from_here, std::move(task), delay);
}

bool PooledSequencedTaskRunner::PostDelayedTaskAt(const Location& from_here, OnceClosure task,
                                                  TimeTicks run_time, DelayPolicy policy) {
  PendingTask pending(from_here, std::move(task), TimeTicks::Now(), run_time, kDefaultTaskLeeway,
                      policy);
  return router_->PostTask(PooledTask(std::move(pending), *this));
}

bool PooledSequencedTaskRunner::RunsTasksInCurrentSequence() const {
  return token_ == SequenceToken::GetForCurrentThread();
}

// Must not be called without a worker, since `worker_` is null then.
bool PooledSequencedTaskRunner::BelongsToCurrentThread() const {
  return worker_->BelongsToCurrentThread();
}

// Stores the new priority before the router is told, and passes on the old one. Tasks in
// `waiting_tasks_` aren't touched here, as `NextTask` gives them the current priority.
void PooledSequencedTaskRunner::UpdatePriority(TaskPriority priority) {
  const ThreadType previous = priority_.exchange(static_cast<ThreadType>(priority));
  router_->OnPriorityChanged(*this, previous);
}

void PooledSequencedTaskRunner::PushTask(PooledTask* task) {
  const AutoLock hold(lock_);
  // Leaves an empty task behind, which tells the pool that there is nothing to queue. If A and B
  // arrive in turn, A stays with the caller and B waits here until `NextTask`.
  if (is_in_pool_) waiting_tasks_.push_back(std::exchange(*task, {}));
  is_in_pool_ = true;
}

PooledTask PooledSequencedTaskRunner::NextTask() {
  const AutoLock hold(lock_);
  is_in_pool_ = !waiting_tasks_.empty();
  if (!is_in_pool_) return {};
  PooledTask next = waiting_tasks_.pop_front();
  next.priority = priority();
  return next;
}

}  // namespace base
