#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_RUNNER_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_RUNNER_H_

#include "base/core/lock.h"
#include "base/core/raw_ptr.h"
#include "base/scheduler/common/operations_controller.h"
#include "base/scheduler/sequence_manager/task.h"
#include "base/scheduler/sequence_manager/task_deque.h"
#include "base/task/atomic_flag_set.h"
#include "base/task/single_thread_task_runner.h"
#include "base/threading/associated_thread_id.h"

namespace base::sequence_manager {

class TaskQueueImpl;

// The way into a task queue from all threads. Belongs to everybody who posts, and refuses tasks
// once the queue has gone.
class TaskQueueRunner final : public SingleThreadTaskRunner {
 public:
  // The flag tells the manager that tasks have come in.
  TaskQueueRunner(TaskQueueImpl* queue, scoped_refptr<AssociatedThreadId> thread,
                  AtomicFlagSet::AtomicFlag reload_flag);

  // SingleThreadTaskRunner:
  bool PostDelayedTask(const Location& from_here, OnceClosure task, TimeDelta delay) override;
  bool PostNonNestableDelayedTask(const Location& from_here, OnceClosure task,
                                  TimeDelta delay) override;
  bool PostDelayedTaskAt(const Location& from_here, OnceClosure task, TimeTicks run_time,
                         DelayPolicy policy) override;
  DelayedTaskHandle PostCancelableDelayedTask(const Location& from_here, OnceClosure task,
                                              TimeDelta delay) override;
  DelayedTaskHandle PostCancelableDelayedTaskAt(const Location& from_here, OnceClosure task,
                                                TimeTicks run_time, DelayPolicy policy) override;
  bool RunOrPostTask(const Location& from_here, OnceClosure task) override;
  bool RunsTasksInCurrentSequence() const override;
  bool BelongsToCurrentThread() const override { return thread_->IsBoundToCurrentThread(); }

  // For the queue, and for handles of delayed tasks:

  bool PostImmediateTask(Task&& task);

  // On the queue's thread, if the queue still exists.
  void RemoveDelayedTask(const TaskOrder& order) const;

  // Exchanges `tasks`, which must be empty, for the immediate tasks that were posted since the last
  // time. If there are none, the manager will be told when the next one comes.
  void TakeIncomingTasks(TaskDeque* tasks);

  // Calls `function` with the tasks that the queue hasn't taken over yet, while nobody can post.
  template <typename Function>
  auto WithIncomingTasks(Function function) {
    const AutoLock hold(lock_);
    return function(incoming_tasks_);
  }

  // Refuses tasks from now on, and waits until nobody uses the queue any more. Returns the tasks
  // that it hasn't taken over.
  TaskDeque Close();

 private:
  ~TaskQueueRunner() override = default;

  // The task is due after `delay`, at its delayed run time, or at once.
  bool Post(Task&& task, TimeDelta delay = TimeDelta());
  DelayedTaskHandle PostCancelable(Task&& task, TimeDelta delay = TimeDelta());

  // Null once closed. Both an operation and the lock keep the queue and its manager alive; most
  // posts need only the lock.
  raw_ptr<TaskQueueImpl> queue_;
  OperationsController operations_;
  const scoped_refptr<AssociatedThreadId> thread_;
  AtomicFlagSet::AtomicFlag reload_flag_;

  Lock lock_;
  TaskDeque incoming_tasks_;
  // Whether the queue has run out of immediate tasks.
  bool tells_of_next_task_ = true;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_RUNNER_H_
