/*
 * Takes tasks from any thread and sorts them into the two work queues that the manager's selector
 * runs from. `Runner` lets posts through until `Detach`. Immediate tasks gather in `any_thread_`
 * under `lock_`, and move over in one batch when the immediate work queue has run empty. Delayed
 * tasks wait in `delayed_tasks_`, which belongs to the queue's thread, so other threads send
 * theirs there with an immediate task; a wake-up moves them on when they are due. Numbers from the
 * manager give tasks a common order; a fence is a position in it behind which tasks are held back.
 */
#include "base/task/sequence_manager/task_queue_impl.h"

#include <limits>
#include <utility>
#include <vector>

#include "base/functional/bind.h"
#include "base/task/common/operations_controller.h"
#include "base/task/sequence_manager/sequence_manager_impl.h"
#include "base/threading/associated_thread_id.h"
#include "base/threading/sequence_token.h"
#include "base/threading/thread_restrictions.h"

namespace base::sequence_manager {
namespace {

// Wake-ups further away than this needn't be exact.
constexpr TimeDelta kMaxPreciseDelay = Milliseconds(36);

}  // namespace

// Posts to the queue as long as it exists.
class TaskQueueImpl::Runner final : public SingleThreadTaskRunner {
 public:
  Runner(TaskQueueImpl* queue, scoped_refptr<AssociatedThreadId> thread)
      : queue_(queue), thread_(std::move(thread)) {}

  void StartAcceptingTasks() { operations_.StartAcceptingOperations(); }
  // Waits for the posts that have begun.
  void Detach() {
    const ScopedAllowBaseSyncPrimitivesOutsideBlockingScope allow_waiting;
    // An operation lasts for a whole `Post`, or for a whole `RunOrPostTask`, including a task that
    // runs synchronously in it. Once all have ended, other threads don't read `queue_` any more,
    // so it is cleared without a lock.
    operations_.ShutdownAndWaitForZeroOperations();
    queue_ = nullptr;
  }

  bool PostDelayedTask(const Location& from_here, OnceClosure task, TimeDelta delay) override {
    return Post(Task(from_here, std::move(task)), delay);
  }
  bool PostNonNestableDelayedTask(const Location& from_here, OnceClosure closure,
                                  TimeDelta delay) override {
    Task task(from_here, std::move(closure));
    task.nestable = false;
    return Post(std::move(task), delay);
  }
  bool PostDelayedTaskAt(const Location& from_here, OnceClosure task, TimeTicks run_time,
                         DelayPolicy policy) override {
    return Post(TaskAt(from_here, std::move(task), run_time, policy));
  }
  DelayedTaskHandle PostCancelableDelayedTask(const Location& from_here, OnceClosure task,
                                              TimeDelta delay) override {
    return PostCancelable(Task(from_here, std::move(task)), delay);
  }
  DelayedTaskHandle PostCancelableDelayedTaskAt(const Location& from_here, OnceClosure task,
                                                TimeTicks run_time, DelayPolicy policy) override {
    return PostCancelable(TaskAt(from_here, std::move(task), run_time, policy));
  }
  bool RunOrPostTask(const Location& from_here, OnceClosure task) override;

  bool RunsTasksInCurrentSequence() const override {
    // A task that `RunOrPostTask` runs synchronously on another thread belongs to this sequence
    // too. There the thread differs, but `TaskScope` has set the same token.
    return BelongsToCurrentThread() ||
           (thread_->IsBound() &&
            thread_->sequence_token() == SequenceToken::GetForCurrentThread());
  }
  bool BelongsToCurrentThread() const override { return thread_->IsBoundToCurrentThread(); }

  // On the queue's thread.
  void RemoveCancelableTask(const TaskOrder& order) const {
    if (queue_) queue_->RemoveCancelableTask(order);
  }

 private:
  ~Runner() override = default;

  static Task TaskAt(const Location& from_here, OnceClosure task, TimeTicks run_time,
                     DelayPolicy policy) {
    return Task(from_here, std::move(task), TimeTicks(), run_time, TimeDelta(), policy);
  }

  bool Post(Task task, TimeDelta delay = TimeDelta()) {
    // Held until the function returns, so that `Detach` can't clear `queue_` during `PostTask`. If
    // the queue is closed, the refused task is destroyed on the posting thread.
    const auto operation = operations_.TryBeginOperation();
    if (!operation) return false;
    queue_->PostTask(std::move(task), delay);
    return true;
  }
  DelayedTaskHandle PostCancelable(Task task, TimeDelta delay = TimeDelta());

  OperationsController operations_;
  // Null once the queue is unregistered.
  raw_ptr<TaskQueueImpl> queue_;
  const scoped_refptr<AssociatedThreadId> thread_;
};

// Cancels a task at once on the queue's thread. Elsewhere it only marks the task, which is then
// dropped when its turn comes.
class TaskQueueImpl::DelayedTaskCanceller : public DelayedTaskHandle::Delegate {
 public:
  DelayedTaskCanceller(scoped_refptr<TaskCancellation> cancellation,
                       scoped_refptr<const Runner> runner)
      : cancellation_(std::move(cancellation)), runner_(std::move(runner)) {}

  bool IsValid() const override { return cancellation_->IsTaskPending(); }
  void CancelTask() override {
    // `Finish` marks the task on any thread. `delayed_order` may be read only on the queue's
    // thread, because `AddDelayedTask` writes it there. If the task is still on its way to that
    // thread, no entry is found, and the mark alone has to stop it.
    if (cancellation_->Finish() && runner_->BelongsToCurrentThread())
      runner_->RemoveCancelableTask(cancellation_->delayed_order);
  }

 private:
  const scoped_refptr<TaskCancellation> cancellation_;
  const scoped_refptr<const Runner> runner_;
};

DelayedTaskHandle TaskQueueImpl::Runner::PostCancelable(Task task, TimeDelta delay) {
  const auto cancellation = MakeRefCounted<TaskCancellation>();
  // Attached before the post, as the task may run on its thread before `Post` returns.
  task.cancellation = cancellation;
  if (!Post(std::move(task), delay)) return DelayedTaskHandle();
  return DelayedTaskHandle(std::make_unique<DelayedTaskCanceller>(cancellation, this));
}

bool TaskQueueImpl::Runner::RunOrPostTask(const Location& from_here, OnceClosure task) {
  const auto operation = operations_.TryBeginOperation();
  if (!operation) return false;
  const auto authorization = queue_->manager_->work_tracker().TryAcquireSyncWorkAuthorization();
  if (!authorization) {
    queue_->PostTask(Task(from_here, std::move(task)), TimeDelta());
    return true;
  }
  const TaskScope task_scope(thread_->sequence_token(), /*running_synchronously=*/true);
  const auto no_single_thread_default = SingleThreadTaskRunner::OverrideCurrentDefault(nullptr);
  // The override above hides the sequenced default as well, so this one has to come second. The
  // task can still post to its sequence, but finds no default that promises a single thread.
  const auto sequenced_default =
      SequencedTaskRunner::OverrideCurrentDefault(queue_->manager_->GetDefaultTaskRunner());
  thread_->StartInSequenceWithCurrentThread();
  std::move(task).Run();
  thread_->StopInSequenceWithCurrentThread();
  return true;
}

TaskQueueImpl::TaskQueueImpl(SequenceManagerImpl* manager, WakeUpQueue* wake_up_queue,
                             const Spec& spec)
    : manager_(manager),
      spec_(spec),
      task_runner_(MakeRefCounted<Runner>(this, manager->associated_thread())),
      reload_flag_(manager->AddReloadFlag(this)),
      wake_up_queue_(wake_up_queue),
      immediate_work_queue_(this, WorkQueue::Type::kImmediate, manager->selector().immediate(),
                            manager->settings().default_priority),
      delayed_work_queue_(this, WorkQueue::Type::kDelayed, manager->selector().delayed(),
                          manager->settings().default_priority) {
  // Comes last, because from here on another thread may post, and a post uses members that are
  // initialized after `task_runner_`.
  task_runner_->StartAcceptingTasks();
}

TaskQueueImpl::~TaskQueueImpl() = default;

void TaskQueueImpl::UnregisterTaskQueue() {
  // Has to come first: once no other thread can post, the reload flag and the incoming tasks can
  // be taken down without `lock_`.
  task_runner_->Detach();

  LazyNow lazy_now(manager_->GetTickClock());
  wake_up_queue_->SetNextWakeUpForQueue(this, lazy_now, std::nullopt);
  wake_up_queue_ = nullptr;
  throttler_ = nullptr;
  reload_flag_.ReleaseAtomicFlag();

  // Destroyed in the reverse order, when nothing here is touched any more: with its last task the
  // queue itself may go.
  const TaskTimingHandler on_task_started = std::exchange(on_task_started_, nullptr);
  const TaskTimingHandler on_task_completed = std::exchange(on_task_completed_, nullptr);
  TaskDeque immediate_incoming_tasks;
  immediate_incoming_tasks.swap(any_thread_.immediate_incoming_queue);
  const auto delayed_tasks = std::exchange(delayed_tasks_, {});
  const TaskDeque immediate_tasks = immediate_work_queue_.TakeAll();
  const TaskDeque ready_delayed_tasks = delayed_work_queue_.TakeAll();
}

scoped_refptr<SingleThreadTaskRunner> TaskQueueImpl::task_runner() const { return task_runner_; }

void TaskQueueImpl::PostTask(Task task, TimeDelta delay) {
  CHECK(task.task);
  manager_->WillQueueTask(&task);
  // A task from `TaskAt` has no delay but a run time. A negative delay isn't zero: with -1 ms, the
  // task takes the delayed path, and its run time is already 1 ms in the past.
  if (delay.is_zero() && task.delayed_run_time.is_null())
    PostImmediateTask(std::move(task));
  else
    PostDelayedTask(std::move(task), delay);
}

void TaskQueueImpl::PostImmediateTask(Task task) {
  bool should_schedule_work = false;
  {
    AutoLock hold(lock_);
    if (manager_->settings().adds_queue_time_to_tasks || spec_.allows_delayed_fences)
      task.queue_time = manager_->GetTickClock()->NowTicks();
    // Drawn under the lock, so that the queue is in order.
    task.enqueue_order = manager_->GetNextSequenceNumber();
    task.sequence_num = static_cast<int32_t>(task.enqueue_order);
    const bool was_empty = any_thread_.immediate_incoming_queue.empty();
    any_thread_.immediate_incoming_queue.push_back(std::move(task));
    // Only the first task of a batch asks for a reload. If three tasks arrive while both queues
    // are empty, the second and third find the first one waiting, and are taken over with it.
    if (was_empty && any_thread_.immediate_work_queue_empty) {
      reload_flag_.SetActive(true);
      manager_->work_tracker().WillRequestReloadImmediateWorkQueue();
      should_schedule_work = any_thread_.should_schedule_work;
    }
  }
  if (should_schedule_work) manager_->ScheduleWork();
}

void TaskQueueImpl::PostDelayedTask(Task task, TimeDelta delay) {
  LazyNow lazy_now(manager_->GetTickClock());
  if (!delay.is_zero()) task.delayed_run_time = lazy_now.Now() + delay;
  if (task.delay_policy == DelayPolicy::kPrecise &&
      task.delayed_run_time - lazy_now.Now() >= kMaxPreciseDelay)
    task.delay_policy = DelayPolicy::kFlexibleNoSooner;
  task.queue_time = lazy_now.Now();
  task.sequence_num = static_cast<int32_t>(manager_->GetNextSequenceNumber());

  if (task_runner_->BelongsToCurrentThread()) {
    AddDelayedTask(std::move(task));
    UpdateWakeUp(lazy_now);
    return;
  }
  // `delayed_tasks_` has no lock, so the task rides to the queue's thread inside an immediate one.
  // This skips `PostTask`, so `WillQueueTask` isn't called a second time. `Unretained` relies on
  // the courier waiting in this queue's own containers.
  Task courier(FROM_HERE,
               BindOnce(&TaskQueueImpl::AcceptDelayedTask, Unretained(this), std::move(task)));
  courier.nestable = false;
  PostImmediateTask(std::move(courier));
}

void TaskQueueImpl::AcceptDelayedTask(Task task) {
  LazyNow lazy_now(manager_->GetTickClock());
  // The courier may arrive after the run time. Say the task was due at 105 ms, another one at 106
  // ms, and now it is 108 ms: the new run time is 108 ms, so the other one goes first, and both
  // move to the work queue in the same call.
  const bool is_due = task.earliest_delayed_run_time() <= lazy_now.Now();
  // Goes through the other delayed tasks in any case, to stay in order with them.
  if (is_due) task.delayed_run_time = lazy_now.Now();
  AddDelayedTask(std::move(task));
  if (is_due)
    MoveReadyDelayedTasksToWorkQueue(lazy_now, manager_->GetNextSequenceNumber());
  else
    UpdateWakeUp(lazy_now);
}

void TaskQueueImpl::AddDelayedTask(Task task) {
  manager_->AddLeewayToTask(&task);
  const TaskOrder order = task.order();
  if (task.cancellation) task.cancellation->delayed_order = order;
  delayed_tasks_.emplace(order, std::move(task));
}

void TaskQueueImpl::RemoveCancelableTask(const TaskOrder& order) {
  // A task that is not there any more is dropped by the work queue.
  const auto removed = delayed_tasks_.extract(order);
  // `removed` lives until the function returns. So the task's arguments are destroyed when the map
  // and the wake-up are up to date, and their destructors may use the queue again.
  if (!removed) return;
  LazyNow lazy_now(manager_->GetTickClock());
  UpdateWakeUp(lazy_now);
}

bool TaskQueueImpl::RemoveCancelledDelayedTasks(LazyNow& lazy_now, bool only_from_front) {
  // Collects the tasks, to destroy them after the loop. A destructor may post or cancel a delayed
  // task, which would change the map while `position` points into it.
  std::vector<Task> cancelled;
  for (auto position = delayed_tasks_.begin(); position != delayed_tasks_.end();) {
    if (position->second.IsCancelled()) {
      cancelled.push_back(std::move(position->second));
      position = delayed_tasks_.erase(position);
    } else if (only_from_front) {
      break;
    } else {
      ++position;
    }
  }
  if (cancelled.empty()) return false;
  UpdateWakeUp(lazy_now);
  return true;
}

void TaskQueueImpl::MoveReadyDelayedTasksToWorkQueue(LazyNow& lazy_now, uint64_t enqueue_order) {
  std::vector<Task> cancelled;
  while (!delayed_tasks_.empty()) {
    Task& first = delayed_tasks_.begin()->second;
    const bool is_cancelled = first.IsCancelled();
    if (!is_cancelled && first.earliest_delayed_run_time() > lazy_now.Now()) break;
    Task task = std::move(first);
    delayed_tasks_.erase(delayed_tasks_.begin());
    if (is_cancelled) {
      cancelled.push_back(std::move(task));
      continue;
    }
    task.enqueue_order = enqueue_order;
    // The first task at or after the time of the delayed fence sets the real one. With a fence at
    // 100 ms and tasks due at 90 and 100 ms, the first can run, and the second is held back.
    // `SetFence` clears `delayed_fence_`, so this happens once.
    if (delayed_fence_ && task.delayed_run_time >= *delayed_fence_) SetFence(task.order());
    delayed_work_queue_.Push(std::move(task));
  }
  UpdateWakeUp(lazy_now);
}

void TaskQueueImpl::OnWakeUp(LazyNow& lazy_now, uint64_t enqueue_order) {
  MoveReadyDelayedTasksToWorkQueue(lazy_now, enqueue_order);
  if (throttler_) throttler_->OnWakeUp(lazy_now);
}

void TaskQueueImpl::UpdateWakeUp(LazyNow& lazy_now) {
  std::optional<WakeUp> wake_up = GetNextDesiredWakeUp();
  // Must not be reached with `lock_` held, as `HasTaskToRunImmediatelyOrReadyDelayedTask` may take
  // it.
  if (throttler_)
    wake_up = throttler_->GetNextAllowedWakeUp(lazy_now, wake_up,
                                               HasTaskToRunImmediatelyOrReadyDelayedTask());
  wake_up_queue_->SetNextWakeUpForQueue(this, lazy_now, wake_up);
}

std::optional<WakeUp> TaskQueueImpl::GetNextDesiredWakeUp() const {
  if (delayed_tasks_.empty()) return std::nullopt;
  const Task& first = delayed_tasks_.begin()->second;
  WakeUp wake_up = {first.delayed_run_time, first.leeway, first.delay_policy};
  if (wake_up.delay_policy == DelayPolicy::kPrecise && IsOfLowPriority())
    wake_up.delay_policy = DelayPolicy::kFlexibleNoSooner;
  return wake_up;
}

void TaskQueueImpl::ReclaimMemory(LazyNow& lazy_now) {
  RemoveCancelledDelayedTasks(lazy_now, /*only_from_front=*/false);
  delayed_work_queue_.RemoveCancelledTasksFromFront();
  immediate_work_queue_.RemoveCancelledTasksFromFront();
}

void TaskQueueImpl::RemoveCancelledTasks() {
  // Outlives the lock below. A destructor that posts to this queue takes `lock_`, and would
  // deadlock if the tasks were destroyed under it.
  std::vector<Task> cancelled;
  {
    AutoLock hold(lock_);
    cancelled = ExtractCancelledTasks(any_thread_.immediate_incoming_queue);
  }
  immediate_work_queue_.RemoveAllCancelledTasks();
  delayed_work_queue_.RemoveAllCancelledTasks();
}

void TaskQueueImpl::ReloadEmptyImmediateWorkQueue() {
  immediate_work_queue_.TakeImmediateIncomingQueueTasks();
  if (throttler_) throttler_->OnHasImmediateTask();
}

void TaskQueueImpl::TakeImmediateIncomingQueueTasks(TaskDeque* tasks) {
  AutoLock hold(lock_);
  tasks->swap(any_thread_.immediate_incoming_queue);
  // Looks for the first task that was posted at or after the time of the delayed fence: with a
  // fence at 100 ms and tasks from 90, 100 and 120 ms, the second one. Resetting `delayed_fence_`
  // ends the loop.
  for (size_t i = 0; delayed_fence_ && i < tasks->size(); ++i) {
    if ((*tasks)[i].queue_time < *delayed_fence_) continue;
    delayed_fence_.reset();
    fence_ = (*tasks)[i].order();
    // Set directly, because `SetFence` would take `lock_`, which is held here.
    immediate_work_queue_.SetFence(fence_);
    delayed_work_queue_.SetFence(fence_);
  }
  UpdateCrossThreadState();
}

void TaskQueueImpl::UpdateCrossThreadState() {
  // The caller holds `lock_`. Posting threads can't read the work queue or the fence themselves,
  // so `PostImmediateTask` relies on these copies.
  any_thread_.immediate_work_queue_empty = immediate_work_queue_.tasks().empty();
  // A throttler wants to hear of tasks that a fence holds back, too.
  any_thread_.should_schedule_work = throttler_ || !fence_;
}

void TaskQueueImpl::RequeueDeferredNonNestableTask(Task task, WorkQueue::Type type) {
  if (!is_registered()) return;
  if (type == WorkQueue::Type::kDelayed) {
    delayed_work_queue_.PushToFront(std::move(task));
    return;
  }
  immediate_work_queue_.PushToFront(std::move(task));
  AutoLock hold(lock_);
  // What came in meanwhile is taken over once this task is done.
  reload_flag_.SetActive(false);
  UpdateCrossThreadState();
}

size_t TaskQueueImpl::GetNumberOfPendingTasks() const {
  AutoLock hold(lock_);
  return any_thread_.immediate_incoming_queue.size() + immediate_work_queue_.tasks().size() +
         delayed_work_queue_.tasks().size() + delayed_tasks_.size();
}

bool TaskQueueImpl::HasTaskToRunImmediatelyOrReadyDelayedTask() const {
  if (!immediate_work_queue_.tasks().empty() || !delayed_work_queue_.tasks().empty()) return true;
  if (!delayed_tasks_.empty() &&
      delayed_tasks_.begin()->second.delayed_run_time <= manager_->GetTickClock()->NowTicks())
    return true;
  AutoLock hold(lock_);
  return !any_thread_.immediate_incoming_queue.empty();
}

// Priorities and fences.

bool TaskQueueImpl::IsOfLowPriority() const {
  return GetQueuePriority() > manager_->settings().default_priority;
}

void TaskQueueImpl::SetQueuePriority(uint8_t priority) {
  CHECK(priority < manager_->settings().priority_count);
  if (priority == GetQueuePriority()) return;
  const bool was_of_low_priority = IsOfLowPriority();
  immediate_work_queue_.SetPriority(priority);
  delayed_work_queue_.SetPriority(priority);
  // A larger number is a lower priority. With a default of 2, going from 2 to 3 sets the maximum,
  // going back to 2 draws a new number, and going from 2 to 1 keeps the old one.
  if (IsOfLowPriority())
    runnable_since_ = std::numeric_limits<uint64_t>::max();
  else if (was_of_low_priority)
    runnable_since_ = manager_->GetNextSequenceNumber();
}

void TaskQueueImpl::InsertFence(FencePosition position) {
  SetFence(position == FencePosition::kNow
               ? TaskOrder{.enqueue_order = manager_->GetNextSequenceNumber()}
               : kBlockingFence);
}

void TaskQueueImpl::InsertFenceAt(TimeTicks time) {
  RemoveFence();
  // Only a time for now. It becomes a real fence when a task at or after it is taken over or
  // becomes due.
  delayed_fence_ = time;
}

void TaskQueueImpl::SetFence(std::optional<TaskOrder> fence) {
  delayed_fence_.reset();
  const std::optional<TaskOrder> previous = std::exchange(fence_, fence);
  bool unblocked = immediate_work_queue_.SetFence(fence);
  // Uses `|=` because both work queues must get the fence, whatever the first one returned.
  unblocked |= delayed_work_queue_.SetFence(fence);
  {
    AutoLock hold(lock_);
    const TaskDeque& incoming = any_thread_.immediate_incoming_queue;
    if (previous && !incoming.empty()) {
      const TaskOrder first = incoming.front().order();
      // Tells whether the first incoming task was held back and isn't any more. If it has number
      // 12 and the fence moves from 10 to 20, it is unblocked; if the fence moves to 11, it isn't.
      unblocked |= first > *previous && (!fence || first < *fence);
    }
    UpdateCrossThreadState();
  }
  if (!unblocked) return;
  if (!IsOfLowPriority()) runnable_since_ = manager_->GetNextSequenceNumber();
  manager_->OnWorkUnblocked();
}

bool TaskQueueImpl::HasActiveFence() const {
  if (delayed_fence_) return *delayed_fence_ < manager_->GetTickClock()->NowTicks();
  return fence_.has_value();
}

bool TaskQueueImpl::BlockedByFence() const {
  if (!immediate_work_queue_.BlockedByFence() || !delayed_work_queue_.BlockedByFence())
    return false;
  AutoLock hold(lock_);
  const TaskDeque& incoming = any_thread_.immediate_incoming_queue;
  // Reading `fence_` relies on the check above: the work queues are blocked only if there is a
  // fence.
  return incoming.empty() || incoming.front().order() > *fence_;
}

// Observers.

void TaskQueueImpl::ResetThrottler() {
  // Cleared first, so that `UpdateWakeUp` asks for the time that the queue itself wants.
  throttler_ = nullptr;
  LazyNow lazy_now(manager_->GetTickClock());
  UpdateWakeUp(lazy_now);
}

}  // namespace base::sequence_manager
