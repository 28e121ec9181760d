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

// The task runner of one sequence in the thread pool. The waiting and running tasks of the sequence
// hold references to the task runner. After the pool was destroyed, the task runner refuses all
// tasks.
//
// If the task runner has a `worker`, all of its tasks run on that thread. If it has none, its tasks
// run on any thread of a thread group, and callers may only get it as a `SequencedTaskRunner`, not
// as a `SingleThreadTaskRunner`.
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

  // Changes the priority of the sequence. This also applies to tasks that are already waiting.
  void UpdatePriority(TaskPriority priority);

  const TaskTraits& traits() const { return traits_; }
  ThreadType priority() const { return priority_.load(std::memory_order_relaxed); }
  SequenceToken token() const { return token_; }
  const scoped_refptr<SingleThreadWorker>& worker() const { return worker_; }
  SequenceLocalStorageMap& storage() { return storage_; }

  // Called by the pool when `task` is due. The pool queues or runs only one task of a sequence at a
  // time. If another task of this sequence is already queued or running, `PushTask` takes `task`,
  // and `NextTask` returns it later. Otherwise `PushTask` leaves `task` as it is, and the pool must
  // queue it.
  void PushTask(PooledTask* task);
  // Called when the pool has finished a task of this sequence. Returns the next task, or an empty
  // one if no task is waiting.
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
