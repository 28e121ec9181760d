#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_IMPL_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_IMPL_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <optional>

#include "base/core/raw_ptr.h"
#include "base/memory/weak_ptr.h"
#include "base/observer_list/observer_list.h"
#include "base/scheduler/sequence_manager/task.h"
#include "base/scheduler/sequence_manager/task_deque.h"
#include "base/scheduler/sequence_manager/task_queue.h"
#include "base/scheduler/sequence_manager/task_queue_runner.h"
#include "base/scheduler/sequence_manager/wake_up_queue.h"
#include "base/scheduler/sequence_manager/work_queue.h"
#include "base/values/values.h"

namespace base::sequence_manager {

class SequenceManagerImpl;

inline constexpr char kDetailTraceCategory[] = "disabled-by-default-sequence_manager";

// How tasks pass through the queue:
// - Immediate tasks: any thread adds them to the incoming queue, under a lock. When the immediate
//   work queue is empty, it takes all tasks of the incoming queue at once.
// - Delayed tasks: they wait in `delayed_tasks_` until they are due, and then move to the delayed
//   work queue. If another thread posts a delayed task, an immediate task first brings it to the
//   queue's thread.
//
// When a task is destroyed, its arguments may run any code, which may post tasks, cancel tasks or
// close the queue. So tasks are destroyed only without holding a lock, and when the queue is in a
// consistent state.
class TaskQueueImpl final : public TaskQueue {
 public:
  TaskQueueImpl(SequenceManagerImpl* manager, WakeUpQueue* wake_up_queue, const Spec& spec);

  // TaskQueue:
  scoped_refptr<SingleThreadTaskRunner> task_runner() const override { return task_runner_; }
  scoped_refptr<SingleThreadTaskRunner> CreateTaskRunner(uint8_t task_type) const override {
    return MakeRefCounted<TaskQueueRunner>(poster_, task_type);
  }
  std::unique_ptr<OnTaskPostedCallbackHandle> AddOnTaskPostedHandler(
      OnTaskPostedHandler handler) override {
    return poster_->AddOnTaskPostedHandler(std::move(handler));
  }
  bool IsUnregistered() const override { return poster_->IsClosed(); }
  WeakPtr<SequenceManager> GetSequenceManagerWeakPointer() const override { return weak_manager_; }
  std::unique_ptr<QueueEnabledVoter> CreateQueueEnabledVoter() override;
  bool IsQueueEnabled() const override { return votes_to_disable_ == 0; }
  void SetShouldReportPostedTasksWhenDisabled(bool report) override {
    poster_->SetReportsPostsWhenDisabled(report);
  }
  const char* GetName() const override { return QueueNameToString(spec_.name); }
  bool IsMarked() const override { return spec_.is_marked; }
  bool IsEmpty() const override { return GetNumberOfPendingTasks() == 0; }
  size_t GetNumberOfPendingTasks() const override;
  bool HasTaskToRunImmediatelyOrReadyDelayedTask() const override;
  std::optional<WakeUp> GetNextDesiredWakeUp() const override;
  void SetQueuePriority(uint8_t priority) override;
  uint8_t GetQueuePriority() const override { return immediate_work_queue_.priority(); }
  void AddTaskObserver(TaskObserver* observer) override { task_observers_.AddObserver(observer); }
  void RemoveTaskObserver(TaskObserver* observer) override {
    task_observers_.RemoveObserver(observer);
  }
  void SetOnTaskStartedHandler(TaskTimingHandler handler) override {
    on_task_started_ = std::move(handler);
  }
  void SetOnTaskCompletedHandler(TaskTimingHandler handler) override {
    on_task_completed_ = std::move(handler);
  }
  void SetTaskExecutionTraceLogger(TaskExecutionTraceLogger logger) override {
    trace_logger_ = std::move(logger);
  }
  void InsertFence(FencePosition position) override;
  void InsertFenceAt(TimeTicks time) override;
  void RemoveFence() override { SetFence(std::nullopt); }
  bool HasActiveFence() const override;
  bool BlockedByFence() const override;
  void SetThrottler(Throttler* throttler) override { throttler_ = throttler; }
  void ResetThrottler() override;
  void UpdateWakeUp(LazyNow& lazy_now) override;
  void RemoveCancelledTasks() override;

  // Called by `GuardedTaskPoster` on any thread.
  void PostDelayedTask(Task&& task, TimeDelta delay);
  // Destroys the delayed task at the position `order`. Does nothing if the task is no longer in
  // `delayed_tasks_`.
  void RemoveDelayedTask(const TaskOrder& order);
  // Writes the number of waiting tasks to the trace. Must be called on the queue's thread. The
  // caller must not hold the lock of `GuardedTaskPoster`, because this function acquires it.
  void TraceQueueSize() const;

  // The following functions are for the sequence manager and its parts.
  const Spec& spec() const { return spec_; }
  SequenceManagerImpl& manager() const { return *manager_; }

  // Closes the queue and destroys its tasks. If a task of this queue calls this function, the
  // caller must not delete the queue before that task has ended.
  void UnregisterTaskQueue();

  // Called when new tasks were posted after the queue had run out of immediate tasks.
  void OnIncomingTasks();
  void TakeImmediateIncomingQueueTasks(TaskDeque* tasks);

  // Puts a task back at the front of the queue. A nested run loop had taken the task from there,
  // but couldn't run it because it isn't nestable.
  void RequeueDeferredNonNestableTask(Task task, WorkQueue::Type type);

  // Called at the time for which the queue has requested a wake-up.
  void OnWakeUp(LazyNow& lazy_now, uint64_t enqueue_order);
  std::optional<WakeUpQueue::WakeUps::iterator>& position_in_wake_up_queue() {
    return position_in_wake_up_queue_;
  }

  // Destroys the cancelled tasks at the front of `delayed_tasks_`. Returns whether there were any.
  bool RemoveAllCancelledDelayedTasksFromFront(LazyNow& lazy_now) {
    return RemoveCancelledDelayedTasks(lazy_now, /*only_from_front=*/true);
  }
  void ReclaimMemory(LazyNow& lazy_now);

  // The sequence manager uses these functions before and after each task of the queue.
  ObserverList<TaskObserver>& task_observers() { return task_observers_; }
  const TaskExecutionTraceLogger& trace_logger() const { return trace_logger_; }
  bool RequiresTaskTiming() const { return on_task_started_ || on_task_completed_; }
  void OnTaskStarted(const Task& task, const TaskTiming& timing) const {
    if (on_task_started_) on_task_started_.Run(task, timing);
  }
  void OnTaskCompleted(const Task& task, const TaskTiming& timing) const {
    if (on_task_completed_) on_task_completed_.Run(task, timing);
  }

  // Returns whether a fence or a low priority may have delayed the task with this `enqueue_order`.
  bool WasBlockedOrLowPriority(uint64_t enqueue_order) const {
    return enqueue_order < runnable_since_;
  }

  // Describes the state of the queue. If `verbose` is true, this includes its tasks.
  Value::Dict Describe(TimeTicks now, bool verbose) const;

 private:
  class Voter;

  void CountVotesToDisable(int change);

  // Called on the queue's thread for each delayed task that another thread has posted.
  void AcceptDelayedTask(Task task);
  void AddDelayedTask(Task task);
  void MoveReadyDelayedTasksToWorkQueue(LazyNow& lazy_now, uint64_t enqueue_order);
  bool RemoveCancelledDelayedTasks(LazyNow& lazy_now, bool only_from_front);

  void SetFence(std::optional<TaskOrder> fence);
  void OnUnblocked();
  bool IsOfLowPriority() const;
  std::optional<TaskOrder> FirstIncomingOrder() const;

  const raw_ptr<SequenceManagerImpl> manager_;
  const WeakPtr<SequenceManager> weak_manager_;
  const Spec spec_;
  const scoped_refptr<GuardedTaskPoster> poster_;
  const scoped_refptr<SingleThreadTaskRunner> task_runner_;

  // Null after the queue was closed.
  raw_ptr<WakeUpQueue> wake_up_queue_;
  std::optional<WakeUpQueue::WakeUps::iterator> position_in_wake_up_queue_;
  raw_ptr<Throttler> throttler_;
  int votes_to_disable_ = 0;

  WorkQueue immediate_work_queue_;
  WorkQueue delayed_work_queue_;
  // The delayed tasks that aren't due yet, sorted by the latest time at which they may run.
  std::map<TaskOrder, Task> delayed_tasks_;

  // The position of the fence, and the time that was passed to `InsertFenceAt`. At most one of them
  // is set. When the first task is posted or due at `delayed_fence_` or afterwards, `fence_` is set
  // to the position of that task, and `delayed_fence_` is reset.
  std::optional<TaskOrder> fence_;
  std::optional<TimeTicks> delayed_fence_;
  // A fence or a low priority may have delayed the tasks with a lower `enqueue_order` than this.
  uint64_t runnable_since_ = 0;

  ObserverList<TaskObserver> task_observers_;
  TaskTimingHandler on_task_started_;
  TaskTimingHandler on_task_completed_;
  TaskExecutionTraceLogger trace_logger_;
  WeakPtrFactory<TaskQueueImpl> voter_weak_factory_{this};
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_IMPL_H_
