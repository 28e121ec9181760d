/*
 * Declares the runner that ties one sequence to the router delivering its tasks. Both pointers are
 * fixed at construction, so threads can read them without a lock.
 */
#ifndef BASE_TASK_THREAD_POOL_POOLED_SEQUENCED_TASK_RUNNER_H_
#define BASE_TASK_THREAD_POOL_POOLED_SEQUENCED_TASK_RUNNER_H_

#include "base/task/sequenced_task_runner.h"
#include "base/task/thread_pool/task_router.h"

namespace base {

// Posts to a sequence of the pool. Refuses everything once the pool is gone.
class PooledSequencedTaskRunner final : public SequencedTaskRunner {
 public:
  PooledSequencedTaskRunner(const TaskTraits& traits, scoped_refptr<TaskRouter> router);

  bool PostDelayedTask(const Location& from_here, OnceClosure task, TimeDelta delay) override;
  bool PostNonNestableDelayedTask(const Location& from_here, OnceClosure task,
                                  TimeDelta delay) override;
  bool PostDelayedTaskAt(const Location& from_here, OnceClosure task, TimeTicks run_time,
                         DelayPolicy policy) override;
  bool RunsTasksInCurrentSequence() const override;

  // Goes through the router because setting the priority on the sequence alone wouldn't sort it
  // again if it is queued.
  void UpdatePriority(TaskPriority priority) { router_->UpdatePriority(*sequence_, priority); }

 private:
  // Private, so that outside code can't delete a runner that others still reference.
  ~PooledSequencedTaskRunner() override = default;

  const scoped_refptr<TaskRouter> router_;
  // The sequence refers back to the runner strongly only while it is scheduled, so an idle pair
  // forms no cycle.
  const scoped_refptr<Sequence> sequence_;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_POOLED_SEQUENCED_TASK_RUNNER_H_
