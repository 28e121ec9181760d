/*
 * Chooses and tracks the tasks of one thread while a `ThreadController` runs them. The controller
 * calls `SelectNextTask`, which first moves posted and due tasks into the work queues, lets the
 * selector pick one of these, and keeps the chosen task in `executing_tasks_`; after running it,
 * the controller calls `DidRunTask`. Between tasks, `GetPendingWakeUp` tells how long the thread
 * may sleep, and `OnIdle` uses the pause to reclaim memory. Nested run loops change the rules:
 * non-nestable tasks are set aside, and closed queues are kept until the outermost task has ended,
 * because running tasks still point to them.
 */
#include "base/scheduler/sequence_manager/sequence_manager_impl.h"

#include <utility>

#include "base/core/trace_event.h"
#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/scheduler/sequence_manager/execution_fence_registry.h"
#include "base/system/random.h"

namespace base::sequence_manager {
namespace {

constexpr TimeDelta kMemoryReclaimInterval = Seconds(30);
constexpr TimeDelta kLongTask = Milliseconds(50);
constexpr double kThreadTimeSamplingRate = 0.001;

// `CompleteBinding` sets this for a manager with a message pump. The destructor clears it last, so
// destruction observers can still find the manager with `GetCurrent`.
constinit thread_local SequenceManagerImpl* t_current = nullptr;

// Gives `step` a trace slice of its own, which ends when `step` returns, so that the time spent in
// each group of observers shows separately in a trace.
void InSlice(const char* name, const auto& step) {
  const ScopedTraceSlice slice(kDetailTraceCategory, name);
  step();
}

}  // namespace

SequenceManager* SequenceManager::GetCurrent() { return t_current; }

std::unique_ptr<SequenceManager> CreateUnboundSequenceManager(
    std::unique_ptr<ThreadController> controller, SequenceManager::Settings settings) {
  return std::make_unique<SequenceManagerImpl>(std::move(controller), std::move(settings));
}

// The initializers read `settings_` rather than the parameter, which has been moved from. This
// relies on `settings_` being declared before the members that use it.
SequenceManagerImpl::SequenceManagerImpl(std::unique_ptr<ThreadController> controller,
                                         Settings settings)
    : settings_(std::move(settings)),
      controller_(std::move(controller)),
      clock_(settings_.clock),
      next_memory_reclaim_(settings_.clock->NowTicks() + kMemoryReclaimInterval) {
  TraceObjectCreated(kDetailTraceCategory, "SequenceManager:created", this);
  controller_->SetTaskSource(this);
  if (settings_.registers_with_execution_fences) ExecutionFenceRegistry::Get().Add(this);
}

SequenceManagerImpl::~SequenceManagerImpl() {
  TraceObjectDeleted(kDetailTraceCategory, "SequenceManager:deleted", this);
  if (settings_.registers_with_execution_fences) ExecutionFenceRegistry::Get().Remove(this);
  // Takes one queue at a time out of the set, since destroying the tasks of a queue may close other
  // queues.
  while (!active_queues_.empty())
    active_queues_.extract(active_queues_.begin()).value()->UnregisterTaskQueue();
  if (observes_nesting_) controller_->RemoveNestingObserver(this);
  destruction_observers_.Notify(&DestructionObserver::WillDestroyCurrentMessageLoop);
  if (t_current == this) t_current = nullptr;
}

// The handle owns the queue, while `active_queues_` holds a bare pointer until the queue is
// closed. A non-waking queue uses the second wake-up queue, which `GetNextDelayedWakeUp` doesn't
// look at, so its delayed tasks don't wake the thread.
TaskQueue::Handle SequenceManagerImpl::CreateTaskQueue(const TaskQueue::Spec& spec) {
  auto queue = std::make_unique<TaskQueueImpl>(
      this, spec.non_waking ? &non_waking_wake_up_queue_ : &wake_up_queue_, spec);
  active_queues_.insert(queue.get());
  return TaskQueue::Handle(queue.release());
}

// Runs when a handle is destroyed. If the queue is closed already, its manager may be gone, so the
// object is just deleted here. Otherwise the manager takes it over, because one of the queue's
// tasks may be running.
void TaskQueue::Unregister::operator()(TaskQueue* queue) const {
  std::unique_ptr<TaskQueueImpl> owned(static_cast<TaskQueueImpl*>(queue));
  if (owned->IsUnregistered()) return;
  SequenceManagerImpl& manager = owned->manager();
  manager.UnregisterTaskQueue(std::move(owned));
}

void SequenceManagerImpl::UnregisterTaskQueue(std::unique_ptr<TaskQueueImpl> queue) {
  const ScopedTraceSlice slice("sequence_manager", "SequenceManagerImpl::UnregisterTaskQueue",
                               "queue_name", queue->GetName());
  TaskQueueImpl* const unregistering = queue.get();
  active_queues_.erase(unregistering);
  // The queue gets its new owner before it is closed. Closing destroys its tasks, whose
  // destructors may close further queues and so enlarge this vector. `unregistering` stays valid
  // all the same, since only the owning pointers move.
  queues_to_delete_.push_back(std::move(queue));
  unregistering->UnregisterTaskQueue();
}

void SequenceManagerImpl::BindToMessagePump(std::unique_ptr<MessagePump> pump) {
  controller_->BindToCurrentThread(std::move(pump));
  CompleteBinding();
}

void SequenceManagerImpl::BindToCurrentThread() {
  associated_thread()->BindToCurrentThread();
  CompleteBinding();
}

void SequenceManagerImpl::CompleteBinding() {
  controller_->AddNestingObserver(this);
  observes_nesting_ = true;
  if (GetMessagePump()) t_current = this;
}

// The callback holds a bare pointer to the queue, so the flag must be released before the queue is
// deleted.
AtomicFlagSet::AtomicFlag SequenceManagerImpl::AddReloadFlag(TaskQueueImpl* queue) {
  return reload_flags_.AddFlag(BindRepeating(&TaskQueueImpl::OnIncomingTasks, Unretained(queue)));
}

// The result refers to the task inside `executing_tasks_`, so the task must stay there while it
// runs. Each selected task needs one call of `DidRunTask`, the innermost task first if loops are
// nested.
std::optional<SequencedTaskSource::SelectedTask> SequenceManagerImpl::SelectNextTask(
    LazyNow& lazy_now, SelectTaskOption option) {
  const ScopedTraceSlice slice(kDetailTraceCategory, "SequenceManagerImpl::SelectNextTask");
  ReloadEmptyWorkQueues();
  MoveReadyDelayedTasksToWorkQueues(lazy_now);
  // Checks whether it is time to reclaim memory. This isn't urgent, so the clock isn't read just
  // for this check.
  if (lazy_now.has_value() && lazy_now.Now() >= next_memory_reclaim_)
    memory_reclaim_scheduled_ = true;

  WorkQueue* const work_queue = SelectWorkQueue(option);
  if (!work_queue) return std::nullopt;
  ExecutingTask& executing = executing_tasks_.emplace_back(*work_queue);
  NotifyWillProcessTask(executing, lazy_now);

  // Another thread may have cancelled the task just now. Then it must not run.
  Task& task = executing.task;
  // A cancelled task is replaced rather than dropped, because the observers have already been told
  // that it starts. `DidRunTask` then reports its end as usual.
  if (task.cancellation && !task.cancellation->Finish()) task.task = DoNothing();
  // While the tracker is idle, another thread may run a posted task itself. `OnBeginWork` must
  // have ended that state, or two tasks of this sequence could run at once.
  CHECK(!work_tracker_.IsIdle());
  const uint8_t priority = executing.queue->GetQueuePriority();
  return SelectedTask{task, priority, settings_.thread_type_of_priority(priority),
                      executing.queue->trace_logger(), executing.queue->spec().name};
}

void SequenceManagerImpl::MaybeEmitTaskDetails(TraceEventContext& event,
                                               const SelectedTask& selected) const {
  enum Field { kPriority = 1, kQueueName = 2 };
  if (!TraceCategoryEnabled("scheduler")) return;
  TrackEventSubRecord record(event, TraceSubRecordNumber::kSequenceManagerTask);
  record.AddInteger(kPriority, settings_.trace_value_of_priority(selected.priority));
  record.AddInteger(kQueueName, static_cast<uint32_t>(selected.queue_name));
}

// Each pass either returns or takes a task away, and then the selector has to choose again, since
// the queue may have become empty. For example, if a nested loop finds the non-nestable tasks x
// and y before the nestable task a, it sets x and y aside in this order and returns the queue with
// a at its front.
WorkQueue* SequenceManagerImpl::SelectWorkQueue(SelectTaskOption option) {
  while (true) {
    WorkQueue* const work_queue = selector_.SelectWorkQueueToService(option);
    TraceSelection(work_queue);
    if (!work_queue) return nullptr;
    if (work_queue->RemoveCancelledTasksFromFront()) continue;
    if (nesting_depth_ == 0 || work_queue->tasks().front().nestable) return work_queue;
    deferred_non_nestable_tasks_.push_back(
        {work_queue->TakeFront(), work_queue->task_queue(), work_queue->type()});
  }
}

// The queue must outlive this notification and the destruction of the task. Closed queues are
// therefore deleted last, and not in a nested loop, where a task further out may belong to one of
// them.
void SequenceManagerImpl::DidRunTask(LazyNow& lazy_now) {
  CHECK(!work_tracker_.IsIdle());
  NotifyDidProcessTask(executing_tasks_.back(), lazy_now);
  executing_tasks_.pop_back();
  if (nesting_depth_ == 0) queues_to_delete_.clear();
}

std::optional<WakeUp> SequenceManagerImpl::GetPendingWakeUp(LazyNow* lazy_now,
                                                            SelectTaskOption option) {
  // Cancelled tasks go first. Otherwise the thread would wake up for a task that no longer runs.
  wake_up_queue_.RemoveAllCancelledDelayedTasksFromFront(*lazy_now);
  non_waking_wake_up_queue_.RemoveAllCancelledDelayedTasksFromFront(*lazy_now);
  // Tasks that were just posted may still be in the incoming queues, where the selector can't see
  // them. They are fetched only if it knows of no other work.
  if (!selector_.HasWork(option)) ReloadEmptyWorkQueues();
  if (selector_.HasWork(option)) return WakeUp();
  if (option == SelectTaskOption::kSkipDelayedTask) return std::nullopt;
  return AdjustWakeUp(*lazy_now, GetNextDelayedWakeUp());
}

// Asks just the queues whose flag is active, which are those that got a task after they had run
// out. The others cost nothing here.
void SequenceManagerImpl::ReloadEmptyWorkQueues() {
  work_tracker_.WillReloadImmediateWorkQueues();
  reload_flags_.RunActiveCallbacks();
}

void SequenceManagerImpl::MoveReadyDelayedTasksToWorkQueues(LazyNow& lazy_now) {
  const ScopedTraceSlice slice(kDetailTraceCategory,
                               "SequenceManagerImpl::MoveReadyDelayedTasksToWorkQueues");
  if (wake_up_queue_.empty() && non_waking_wake_up_queue_.empty()) return;
  // Both calls use the same number, so tasks that become due together count as equally old in
  // either kind of queue. An immediate task posted before this point has a smaller number and is
  // older, even if a delayed task was posted long before it.
  const uint64_t enqueue_order = GetNextSequenceNumber();
  wake_up_queue_.MoveReadyDelayedTasksToWorkQueues(lazy_now, enqueue_order);
  non_waking_wake_up_queue_.MoveReadyDelayedTasksToWorkQueues(lazy_now, enqueue_order);
}

void SequenceManagerImpl::OnBeginNestedRunLoop() {
  ++nesting_depth_;
  if (observer_) observer_->OnBeginNestedRunLoop();
}

void SequenceManagerImpl::OnExitNestedRunLoop() {
  // Leaving an inner loop isn't enough: on the way from depth 2 to 1, the tasks stay deferred.
  // Their queue pointers are valid even if a queue was closed meanwhile, since `DidRunTask`
  // deletes no queue in a nested loop.
  if (--nesting_depth_ == 0) {
    LazyNow lazy_now(GetTickClock());
    auto deferred_tasks = std::exchange(deferred_non_nestable_tasks_, {});
    // Each task goes to the front of its queue. So begin with the last one, to keep their order.
    for (auto deferred = deferred_tasks.rbegin(); deferred != deferred_tasks.rend(); ++deferred) {
      // Restarts the waiting time, so that the time in the nested loop doesn't count as queueing.
      // A null time means that none was recorded, and stays null.
      if (!deferred->task.queue_time.is_null()) deferred->task.queue_time = lazy_now.Now();
      deferred->queue->RequeueDeferredNonNestableTask(std::move(deferred->task), deferred->type);
    }
  }
  if (observer_) observer_->OnExitNestedRunLoop();
}

// Returns true if the time domain has moved its clock so that a task is due. The caller should
// then look for tasks again instead of sleeping.
bool SequenceManagerImpl::OnIdle() {
  if (time_domain_ && time_domain_->MaybeFastForwardToWakeUp(GetNextDelayedWakeUp(),
                                                             controller_->ShouldQuitWhenIdle()))
    return true;
  if (std::exchange(memory_reclaim_scheduled_, false)) {
    const ScopedTraceSlice slice("sequence_manager", "SequenceManagerImpl::MaybeReclaimMemory");
    ReclaimMemory();
    next_memory_reclaim_ = GetTickClock()->NowTicks() + kMemoryReclaimInterval;
  }
  // Checks again whether a task is ready: when `ReclaimMemory` destroys a task, the destructors of
  // the task's arguments may post other tasks or run a nested loop.
  const bool has_work = selector_.HasWork(SelectTaskOption::kDefault);
  // A nested loop can be idle while the task that started it is still running. Then the tracker
  // must not become idle, since other threads could run tasks alongside that one.
  if (executing_tasks_.empty() && !has_work) work_tracker_.OnIdle();
  return false;
}

void SequenceManagerImpl::ReclaimMemory() {
  LazyNow lazy_now(GetTickClock());
  // Loops over a copy, since destroying cancelled tasks may create and close queues. The queues
  // that are closed here still exist for a while, in `queues_to_delete_`.
  const std::vector<TaskQueueImpl*> queues(active_queues_.begin(), active_queues_.end());
  for (TaskQueueImpl* queue : queues) queue->ReclaimMemory(lazy_now);
}

// An empty `wake_up` is passed on too, because it replaces an earlier wake-up that is no longer
// needed.
void SequenceManagerImpl::SetNextWakeUp(LazyNow& lazy_now, std::optional<WakeUp> wake_up) {
  wake_up = AdjustWakeUp(lazy_now, wake_up);
  if (wake_up && wake_up->is_immediate())
    ScheduleWork();
  else
    controller_->ScheduleDelayedDoWork(lazy_now, wake_up);
}

// Turns a wake-up that is already due into `WakeUp()`, which means at once. This check comes
// before the one for a time domain, so due tasks run with either kind of clock.
std::optional<WakeUp> SequenceManagerImpl::AdjustWakeUp(LazyNow& lazy_now,
                                                        std::optional<WakeUp> wake_up) const {
  if (!wake_up) return std::nullopt;
  if (lazy_now.Now() >= wake_up->earliest_time()) return WakeUp();
  // A time domain moves its clock when `OnIdle` is called. While the thread sleeps, this clock
  // stands still, so sleeping until a certain time would be pointless.
  if (time_domain_) return std::nullopt;
  return wake_up;
}

// The tracker leaves its idle state first. Otherwise another thread could run a new task directly,
// ahead of the tasks that were just released.
void SequenceManagerImpl::OnWorkUnblocked() {
  work_tracker_.OnBeginWork();
  ScheduleWork();
}

void SequenceManagerImpl::AddLeewayToTask(Task* task) const {
  if (!time_domain_) task->leeway = kDefaultTaskLeeway;
}

void SequenceManagerImpl::SetTimeDomain(TimeDomain* time_domain) {
  if (time_domain) time_domain->OnAssignedToSequenceManager(this);
  time_domain_ = time_domain;
  // This member is atomic because threads that post tasks read the clock through `GetTickClock`.
  clock_ = time_domain ? time_domain : settings_.clock;
  controller_->SetTickClock(clock_);
}

bool SequenceManagerImpl::ShouldMeasure(const TaskQueueImpl& queue) const {
  return queue.RequiresTaskTiming() || (nesting_depth_ == 0 && !task_time_observers_.empty());
}

void SequenceManagerImpl::NotifyWillProcessTask(ExecutingTask& executing, LazyNow& lazy_now) {
  const ScopedTraceSlice slice(kDetailTraceCategory,
                               "SequenceManagerImpl::NotifyWillProcessTaskObservers");
  TaskQueueImpl& queue = *executing.queue;
  // Comes before the check of `notifies_observers`, so a queue without observers still ends the
  // quiescent state.
  if (queue.spec().monitors_quiescence) is_quiescent_ = false;
  if (!queue.spec().notifies_observers) return;

  const bool was_held_back = queue.WasBlockedOrLowPriority(executing.task.enqueue_order);
  InSlice("SequenceManager.WillProcessTaskObservers", [&] {
    task_observers_.Notify(&TaskObserver::WillProcessTask, executing.task, was_held_back);
  });
  InSlice("SequenceManager.QueueNotifyWillProcessTask", [&] {
    queue.task_observers().Notify(&TaskObserver::WillProcessTask, executing.task, was_held_back);
  });

  if (!ShouldMeasure(queue)) return;
  executing.timing = {.start_time = lazy_now.Now()};
  if (settings_.samples_thread_time && ShouldRecordSubsampledMetric(kThreadTimeSamplingRate))
    executing.timing->start_thread_time = ThreadTicks::Now();
  if (nesting_depth_ == 0)
    InSlice("SequenceManager.WillProcessTaskTimeObservers", [&] {
      task_time_observers_.Notify(&TaskTimeObserver::WillProcessTask, lazy_now.Now());
    });
  InSlice("SequenceManager.QueueOnTaskStarted",
          [&] { queue.OnTaskStarted(executing.task, *executing.timing); });
}

void SequenceManagerImpl::NotifyDidProcessTask(ExecutingTask& executing, LazyNow& lazy_now) {
  const ScopedTraceSlice slice(kDetailTraceCategory,
                               "SequenceManagerImpl::NotifyDidProcessTaskObservers");
  TaskQueueImpl& queue = *executing.queue;
  if (!queue.spec().notifies_observers) return;
  // The stored timing decides, not `ShouldMeasure`, whose answer may have changed while the task
  // ran. Time observers hear of the end before task observers, the reverse of the order at the
  // start.
  if (executing.timing) {
    TaskTiming& timing = *executing.timing;
    timing.end_time = lazy_now.Now();
    if (!timing.start_thread_time.is_null()) timing.end_thread_time = ThreadTicks::Now();
    InSlice("SequenceManager.QueueOnTaskCompleted",
            [&] { queue.OnTaskCompleted(executing.task, timing); });
    if (nesting_depth_ == 0) {
      InSlice("SequenceManager.DidProcessTaskTimeObservers", [&] {
        task_time_observers_.Notify(&TaskTimeObserver::DidProcessTask, timing.start_time,
                                    timing.end_time);
      });
      const TimeDelta duration = timing.end_time - timing.start_time;
      // A task of exactly 50 ms isn't long yet. One of 51 ms is reported with 0.051 seconds.
      if (duration > kLongTask)
        TraceInstantEvent("flimr", "LongTask", "duration", duration.InSecondsF());
    }
  }
  InSlice("SequenceManager.DidProcessTaskObservers",
          [&] { task_observers_.Notify(&TaskObserver::DidProcessTask, executing.task); });
  InSlice("SequenceManager.QueueNotifyDidProcessTask",
          [&] { queue.task_observers().Notify(&TaskObserver::DidProcessTask, executing.task); });
}

// With the default settings, each priority maps to `kRealtime`, so the list is empty.
std::vector<TaskQueue*> SequenceManagerImpl::ListLowestThreadTypeQueues() const {
  std::vector<TaskQueue*> lowest;
  for (TaskQueueImpl* queue : active_queues_)
    if (settings_.thread_type_of_priority(queue->GetQueuePriority()) == ThreadType::kBackground)
      lowest.push_back(queue);
  return lowest;
}

// Cancelled tasks are destroyed before the check, so they don't count as work.
bool SequenceManagerImpl::IsIdleForTesting() {
  ReloadEmptyWorkQueues();
  ReclaimMemory();
  return !selector_.HasWork(SelectTaskOption::kDefault);
}

size_t SequenceManagerImpl::GetPendingTaskCountForTesting() const {
  size_t count = 0;
  // A task that another thread has cancelled still counts until it is removed from its queue.
  for (const TaskQueueImpl* queue : active_queues_) count += queue->GetNumberOfPendingTasks();
  return count;
}

}  // namespace base::sequence_manager
