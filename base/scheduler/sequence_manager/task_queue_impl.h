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

// The way of a task: an immediate one is put into the incoming queue under a lock, by any thread.
// Whenever the immediate work queue runs empty, it takes the whole incoming queue over. A delayed
// one waits among the delayed tasks until it is due and then moves to the delayed work queue; when
// it comes from another thread, an immediate task brings it there.
//
// Tasks are destroyed outside the lock and after the queue is in order again, since that may run
// code that posts, cancels or ends the queue.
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

  // For the poster, from any thread.
  void PostDelayedTask(Task&& task, TimeDelta delay);
  // Does nothing if the task isn't there any more.
  void RemoveDelayedTask(const TaskOrder& order);
  // On the queue's thread only, and outside the poster's lock.
  void TraceQueueSize() const;

  // For the sequence manager and its parts:
  const Spec& spec() const { return spec_; }
  SequenceManagerImpl& manager() const { return *manager_; }

  // Closes the queue and destroys its tasks. The object stays as long as its owner wants, for the
  // task that runs.
  void UnregisterTaskQueue();

  // Tasks were posted while none were waiting to be taken over.
  void OnIncomingTasks();
  void TakeImmediateIncomingQueueTasks(TaskDeque* tasks);

  // Brings a task back that could not run in a nested loop.
  void RequeueDeferredNonNestableTask(Task task, WorkQueue::Type type);

  // The queue's time has come.
  void OnWakeUp(LazyNow& lazy_now, uint64_t enqueue_order);
  std::optional<WakeUpQueue::WakeUps::iterator>& position_in_wake_up_queue() {
    return position_in_wake_up_queue_;
  }

  // Returns whether there were any.
  bool RemoveAllCancelledDelayedTasksFromFront(LazyNow& lazy_now) {
    return RemoveCancelledDelayedTasks(lazy_now, /*only_from_front=*/true);
  }
  void ReclaimMemory(LazyNow& lazy_now);

  // Around each task of the queue.
  ObserverList<TaskObserver>& task_observers() { return task_observers_; }
  const TaskExecutionTraceLogger& trace_logger() const { return trace_logger_; }
  bool RequiresTaskTiming() const { return on_task_started_ || on_task_completed_; }
  void OnTaskStarted(const Task& task, const TaskTiming& timing) const {
    if (on_task_started_) on_task_started_.Run(task, timing);
  }
  void OnTaskCompleted(const Task& task, const TaskTiming& timing) const {
    if (on_task_completed_) on_task_completed_.Run(task, timing);
  }

  // Whether a task with this order had to wait for a fence or for a better priority.
  bool WasBlockedOrLowPriority(uint64_t enqueue_order) const {
    return enqueue_order < runnable_since_;
  }

  // `verbose` adds the tasks.
  Value::Dict Describe(TimeTicks now, bool verbose) const;

 private:
  class Voter;

  void CountVotesToDisable(int change);

  // Delayed tasks from other threads arrive here.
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

  // Null once the queue is unregistered.
  raw_ptr<WakeUpQueue> wake_up_queue_;
  std::optional<WakeUpQueue::WakeUps::iterator> position_in_wake_up_queue_;
  raw_ptr<Throttler> throttler_;
  int votes_to_disable_ = 0;

  WorkQueue immediate_work_queue_;
  WorkQueue delayed_work_queue_;
  // Ordered by the latest time at which they may run.
  std::map<TaskOrder, Task> delayed_tasks_;

  // At most one of the two. A delayed fence becomes a real one in front of the first task that
  // comes at its time or later.
  std::optional<TaskOrder> fence_;
  std::optional<TimeTicks> delayed_fence_;
  // The first order that was neither blocked nor of low priority.
  uint64_t runnable_since_ = 0;

  ObserverList<TaskObserver> task_observers_;
  TaskTimingHandler on_task_started_;
  TaskTimingHandler on_task_completed_;
  TaskExecutionTraceLogger trace_logger_;
  WeakPtrFactory<TaskQueueImpl> voter_weak_factory_{this};
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_QUEUE_IMPL_H_
