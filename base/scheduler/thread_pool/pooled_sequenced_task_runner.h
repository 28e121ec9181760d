#ifndef BASE_SCHEDULER_THREAD_POOL_POOLED_SEQUENCED_TASK_RUNNER_H_
#define BASE_SCHEDULER_THREAD_POOL_POOLED_SEQUENCED_TASK_RUNNER_H_

#include <atomic>

#include "base/containers/circular_deque.h"
#include "base/core/lock.h"
#include "base/scheduler/thread_pool/pooled_task.h"
#include "base/task/single_thread_task_runner.h"
#include "base/threading/sequence_local_storage.h"

namespace base {

class SingleThreadWorker;
class TaskRouter;

// A sequence of the pool. It lives as long as anybody refers to it or one of its tasks waits or
// runs, and refuses everything once the pool is gone.
//
// Its tasks run on all threads of a group or, if it has a `worker`, only on that. Only then it may
// be given away as a `SingleThreadTaskRunner`.
class PooledSequencedTaskRunner final : public SingleThreadTaskRunner {
 public:
  PooledSequencedTaskRunner(const TaskTraits& traits, scoped_refptr<TaskRouter> router,
                            scoped_refptr<SingleThreadWorker> worker = nullptr);

  bool PostDelayedTask(const Location& from_here, OnceClosure task, TimeDelta delay) override;
  bool PostNonNestableDelayedTask(const Location& from_here, OnceClosure task,
                                  TimeDelta delay) override;
  bool PostDelayedTaskAt(const Location& from_here, OnceClosure task, TimeTicks run_time,
                         DelayPolicy policy) override;
  bool RunsTasksInCurrentSequence() const override;
  bool BelongsToCurrentThread() const override;

  // Applies also to the tasks that already wait.
  void UpdatePriority(TaskPriority priority);

  const TaskTraits& traits() const { return traits_; }
  ThreadType priority() const { return priority_.load(std::memory_order_relaxed); }
  SequenceToken token() const { return token_; }
  const scoped_refptr<SingleThreadWorker>& worker() const { return worker_; }
  SequenceLocalStorageMap& storage() { return storage_; }

  // The rest is for the pool, which deals with one task of a sequence at a time. If it has one
  // already, this takes `task`, and `NextTask` gives it back when its turn has come.
  void PushTask(PooledTask* task);
  // Called when the pool is done with a task.
  PooledTask NextTask();

 private:
  ~PooledSequencedTaskRunner() override;

  const scoped_refptr<TaskRouter> router_;
  const scoped_refptr<SingleThreadWorker> worker_;
  const TaskTraits traits_;
  const SequenceToken token_ = SequenceToken::Create();
  std::atomic<ThreadType> priority_;
  SequenceLocalStorageMap storage_;

  Lock lock_;
  bool is_in_pool_ = false;
  CircularDeque<PooledTask> waiting_tasks_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_POOLED_SEQUENCED_TASK_RUNNER_H_
