#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_RUNNER_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_RUNNER_H_

#include <stdint.h>

#include <atomic>
#include <map>
#include <memory>

#include "base/core/lock.h"
#include "base/core/raw_ptr.h"
#include "base/scheduler/sequence_manager/task.h"
#include "base/scheduler/sequence_manager/task_deque.h"
#include "base/scheduler/sequence_manager/task_queue.h"
#include "base/synchronization/operations_controller.h"
#include "base/task/atomic_flag_set.h"
#include "base/task/single_thread_task_runner.h"
#include "base/threading/associated_thread_id.h"

namespace base::sequence_manager {

class TaskQueueImpl;

// Posts tasks to a task queue from any thread. The queue shares this object with its task runners,
// which may outlive the queue. After the queue was closed, this object refuses all tasks.
class GuardedTaskPoster : public RefCountedThreadSafe<GuardedTaskPoster> {
 public:
  using Handlers =
      std::map<const TaskQueue::OnTaskPostedCallbackHandle*, TaskQueue::OnTaskPostedHandler>;

  // When there are new tasks, this object activates `reload_flag` to tell the manager.
  GuardedTaskPoster(TaskQueueImpl* queue, scoped_refptr<AssociatedThreadId> thread,
                    AtomicFlagSet::AtomicFlag reload_flag);

  // Posts a task that is due after `delay`. If `delay` is 0, the task is due at its
  // `delayed_run_time`, or at once if that is null.
  bool Post(Task&& task, TimeDelta delay = TimeDelta());
  DelayedTaskHandle PostCancelable(Task&& task, TimeDelta delay = TimeDelta());
  bool RunOrPost(Task&& task);
  bool RunsTasksInCurrentSequence() const;
  bool BelongsToCurrentThread() const { return thread_->IsBoundToCurrentThread(); }

  // The following functions are for the queue, and for the handles of delayed tasks.

  bool PostImmediateTask(Task&& task);

  std::unique_ptr<TaskQueue::OnTaskPostedCallbackHandle> AddOnTaskPostedHandler(
      TaskQueue::OnTaskPostedHandler handler);
  void SetQueueEnabled(bool enabled) { queue_enabled_ = enabled; }
  void SetReportsPostsWhenDisabled(bool reports);

  // Destroys the delayed task at the position `order`, if the queue still exists. Must be called on
  // the queue's thread.
  void RemoveDelayedTask(const TaskOrder& order) const;

  // Takes all immediate tasks that were posted since the last call, and puts them into `tasks`,
  // which must be empty. If there are none, this object tells the manager as soon as the next task
  // is posted.
  void TakeIncomingTasks(TaskDeque* tasks);

  // Calls `function` with the immediate tasks that the queue hasn't taken yet. No thread can post
  // tasks during that call.
  template <typename Function>
  auto WithIncomingTasks(Function function) {
    const AutoLock hold(lock_);
    return function(incoming_tasks_);
  }

  // The tasks and handlers that `Close` has removed. The caller destroys them.
  struct Remains {
    TaskDeque tasks;
    Handlers handlers;
  };
  // Refuses tasks from now on, and waits until no other thread uses the queue any more.
  Remains Close();
  bool IsClosed() {
    const AutoLock hold(lock_);
    return !queue_;
  }

 private:
  friend class RefCountedThreadSafe<GuardedTaskPoster>;
  class HandlerHandle;

  ~GuardedTaskPoster() = default;

  // The caller must hold `lock_`.
  void AnnouncePost(const Task& task) const;

  // Null after the queue was closed. A thread may use the queue and its manager as long as the
  // thread holds `lock_` or has a token of `operations_`. `Close` waits until no other thread has
  // either of them.
  raw_ptr<TaskQueueImpl> queue_;
  OperationsController operations_;
  const scoped_refptr<AssociatedThreadId> thread_;
  AtomicFlagSet::AtomicFlag reload_flag_;
  std::atomic<bool> queue_enabled_ = true;

  Lock lock_;
  TaskDeque incoming_tasks_;
  // Whether the manager has to be told when the next task is posted. This is the case when the
  // queue has run out of immediate tasks.
  bool tells_of_next_task_ = true;
  bool reports_posts_when_disabled_ = false;
  Handlers handlers_;
};

// A task runner that posts tasks of one type to a task queue.
class TaskQueueRunner final : public SingleThreadTaskRunner {
 public:
  TaskQueueRunner(scoped_refptr<GuardedTaskPoster> poster, uint8_t task_type)
      : poster_(std::move(poster)), task_type_(task_type) {}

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
  bool RunsTasksInCurrentSequence() const override { return poster_->RunsTasksInCurrentSequence(); }
  bool BelongsToCurrentThread() const override { return poster_->BelongsToCurrentThread(); }

 private:
  ~TaskQueueRunner() override = default;

  Task MakeTask(const Location& from_here, OnceClosure closure, TimeTicks run_time = TimeTicks(),
                DelayPolicy policy = DelayPolicy::kFlexibleNoSooner) const;

  const scoped_refptr<GuardedTaskPoster> poster_;
  const uint8_t task_type_;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_RUNNER_H_
