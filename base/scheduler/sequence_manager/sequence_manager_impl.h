#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCE_MANAGER_IMPL_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCE_MANAGER_IMPL_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <deque>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/core/raw_ptr.h"
#include "base/diagnostics/crash_key.h"
#include "base/message_loop/run_loop.h"
#include "base/observer_list/observer_list.h"
#include "base/scheduler/sequence_manager/sequence_manager.h"
#include "base/scheduler/sequence_manager/sequenced_task_source.h"
#include "base/scheduler/sequence_manager/task_queue_impl.h"
#include "base/scheduler/sequence_manager/task_queue_selector.h"
#include "base/scheduler/sequence_manager/thread_controller.h"
#include "base/scheduler/sequence_manager/wake_up_queue.h"
#include "base/scheduler/sequence_manager/work_tracker.h"
#include "base/task/atomic_flag_set.h"

namespace base::sequence_manager {

class SequenceManagerImpl final : public SequenceManager,
                                  public SequencedTaskSource,
                                  private RunLoop::NestingObserver {
 public:
  SequenceManagerImpl(std::unique_ptr<ThreadController> controller, Settings settings);
  ~SequenceManagerImpl() override;

  // SequenceManager:
  const Settings& settings() const override { return settings_; }
  TaskQueue::Handle CreateTaskQueue(const TaskQueue::Spec& spec) override;
  void SetDefaultTaskRunner(scoped_refptr<SingleThreadTaskRunner> runner) override {
    controller_->SetDefaultTaskRunner(std::move(runner));
  }
  void BindToMessagePump(std::unique_ptr<MessagePump> pump) override;
  void BindToCurrentThread() override;
  MessagePump* GetMessagePump() const override { return controller_->BoundPump(); }
  void SetObserver(Observer* observer) override { observer_ = observer; }
  void AddDestructionObserver(DestructionObserver* observer) override {
    destruction_observers_.AddObserver(observer);
  }
  void RemoveDestructionObserver(DestructionObserver* observer) override {
    destruction_observers_.RemoveObserver(observer);
  }
  void AddTaskObserver(TaskObserver* observer) override { task_observers_.AddObserver(observer); }
  void RemoveTaskObserver(TaskObserver* observer) override {
    task_observers_.RemoveObserver(observer);
  }
  void AddTaskTimeObserver(TaskTimeObserver* observer) override {
    task_time_observers_.AddObserver(observer);
  }
  void RemoveTaskTimeObserver(TaskTimeObserver* observer) override {
    task_time_observers_.RemoveObserver(observer);
  }
  void SetWorkBatchSize(int size) override { controller_->SetWorkBatchSize(size); }
  void EnableCrashKeys(const char* name) override {
    crash_key_ = AllocateCrashKeyString(name, CrashKeySize::k64);
  }
  void SetTimeDomain(TimeDomain* time_domain) override;
  const TickClock* GetTickClock() const override { return clock_.load(std::memory_order_acquire); }
  std::optional<WakeUp> GetNextDelayedWakeUp() const override {
    return wake_up_queue_.GetNextDelayedWakeUp();
  }
  void ReclaimMemory() override;
  bool GetAndClearSystemIsQuiescentBit() override { return std::exchange(is_quiescent_, true); }
  std::vector<TaskQueue*> ListLowestThreadTypeQueues() const override;
  std::string DescribeAllPendingTasks() const override;
  bool IsIdleForTesting() override;
  size_t GetPendingTaskCountForTesting() const override;

  // SequencedTaskSource:
  void SetRunTaskSynchronouslyAllowed(bool allowed) override {
    work_tracker_.SetRunTaskSynchronouslyAllowed(allowed);
  }
  std::optional<SelectedTask> SelectNextTask(LazyNow& lazy_now, SelectTaskOption option) override;
  void DidRunTask(LazyNow& lazy_now) override;
  std::optional<WakeUp> GetPendingWakeUp(LazyNow* lazy_now, SelectTaskOption option) override;
  void MaybeEmitTaskDetails(TraceEventContext& event, const SelectedTask& selected) const override;
  void OnBeginWork() override { work_tracker_.OnBeginWork(); }
  bool OnIdle() override;

  // The task queues call these functions on any thread.
  uint64_t GetNextSequenceNumber() {
    return next_sequence_number_.fetch_add(1, std::memory_order_relaxed);
  }
  void WillQueueTask(Task* task) { controller_->WillQueueTask(task); }
  void ScheduleWork() { controller_->ScheduleWork(); }
  WorkTracker& work_tracker() { return work_tracker_; }
  scoped_refptr<SingleThreadTaskRunner> GetDefaultTaskRunner() {
    return controller_->DefaultTaskRunner();
  }

  // The task queues call these functions on the manager's thread.
  const scoped_refptr<AssociatedThreadId>& associated_thread() const {
    return controller_->associated_thread();
  }
  WeakPtr<SequenceManager> GetWeakPtr() const { return weak_factory_.GetWeakPtr(); }
  TaskQueueSelector& selector() { return selector_; }
  AtomicFlagSet::AtomicFlag AddReloadFlag(TaskQueueImpl* queue);
  void AddLeewayToTask(Task* task) const;
  // Called when a task that was held back may run now.
  void OnWorkUnblocked();
  // Called when the next wake-up has changed.
  void SetNextWakeUp(LazyNow& lazy_now, std::optional<WakeUp> wake_up);
  void UnregisterTaskQueue(std::unique_ptr<TaskQueueImpl> queue);

 private:
  struct ExecutingTask {
    explicit ExecutingTask(WorkQueue& work_queue)
        : queue(work_queue.task_queue()), task(work_queue.TakeFront()) {}

    TaskQueueImpl* const queue;
    Task task;
    // Set if the timing of the task is measured.
    std::optional<TaskTiming> timing;
  };
  struct DeferredTask {
    Task task;
    TaskQueueImpl* queue;
    WorkQueue::Type type;
  };

  // RunLoop::NestingObserver:
  void OnBeginNestedRunLoop() override;
  void OnExitNestedRunLoop() override;

  void CompleteBinding();
  WorkQueue* SelectWorkQueue(SelectTaskOption option);
  void ReloadEmptyWorkQueues();
  void MoveReadyDelayedTasksToWorkQueues(LazyNow& lazy_now);
  std::optional<WakeUp> AdjustWakeUp(LazyNow& lazy_now, std::optional<WakeUp> wake_up) const;

  // Describes the state of the manager. `selected` is the work queue whose task runs next, or null.
  // If `verbose` is true, the description includes the waiting tasks.
  Value::Dict Describe(const WorkQueue* selected, bool verbose) const;
  void TraceSelection(const WorkQueue* selected) const;

  bool ShouldMeasure(const TaskQueueImpl& queue) const;
  void NotifyWillProcessTask(ExecutingTask& executing, LazyNow& lazy_now);
  void NotifyDidProcessTask(ExecutingTask& executing, LazyNow& lazy_now);

  const Settings settings_;
  const std::unique_ptr<ThreadController> controller_;
  std::atomic<const TickClock*> clock_;
  // This number has a cache line of its own, because every thread that posts a task changes it.
  alignas(64) std::atomic<uint64_t> next_sequence_number_ = kFirstEnqueueOrder;
  alignas(64) WorkTracker work_tracker_;
  // Has one flag for each task queue. A queue's flag becomes active when a task is posted after the
  // queue has run out of immediate tasks.
  AtomicFlagSet reload_flags_;

  // Only the bound thread uses the following members.
  TaskQueueSelector selector_;
  WakeUpQueue wake_up_queue_{"DefaultWakeUpQueue", this};
  WakeUpQueue non_waking_wake_up_queue_{"NonWakingWakeUpQueue", nullptr};
  raw_ptr<TimeDomain> time_domain_;
  TimeTicks next_memory_reclaim_;
  bool memory_reclaim_scheduled_ = false;

  std::set<TaskQueueImpl*> active_queues_;
  // Queues that were closed, but may have a task that is still running.
  std::vector<std::unique_ptr<TaskQueueImpl>> queues_to_delete_;

  int nesting_depth_ = 0;
  // The running tasks. If there are several, each one runs in a nested loop of the previous one.
  // This is a deque because references to its elements must stay valid.
  std::deque<ExecutingTask> executing_tasks_;
  std::vector<DeferredTask> deferred_non_nestable_tasks_;

  raw_ptr<CrashKeyString> crash_key_;
  bool is_quiescent_ = true;
  bool observes_nesting_ = false;
  raw_ptr<Observer> observer_;
  ObserverList<TaskObserver> task_observers_;
  ObserverList<TaskTimeObserver> task_time_observers_;
  ObserverList<DestructionObserver> destruction_observers_;
  WeakPtrFactory<SequenceManager> weak_factory_{this};
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_SEQUENCE_MANAGER_IMPL_H_
