/*
 * Manages the state that a task queue keeps on its own thread: delayed tasks, fence, votes to
 * disable it and priority. Delayed tasks are sorted in `delayed_tasks_` until a wake-up, or the
 * arrival of a task that is already due, moves them to the delayed work queue. `UpdateWakeUp` then
 * requests the next wake-up, after asking the throttler if there is one. When a fence or a vote
 * stops holding tasks back, `OnUnblocked` tells the manager. After `UnregisterTaskQueue`,
 * `wake_up_queue_` is null, so nothing may call `UpdateWakeUp` any more.
 */
#include "base/scheduler/sequence_manager/task_queue_impl.h"

#include <limits>
#include <string>
#include <utility>
#include <vector>

#include "base/core/histogram_functions.h"
#include "base/diagnostics/crash_key.h"
#include "base/functional/bind.h"
#include "base/hash/metrics_hashes.h"
#include "base/scheduler/sequence_manager/sequence_manager_impl.h"
#include "base/strings/string_util.h"
#include "base/system/random.h"

namespace base::sequence_manager {
namespace {

// A task with this delay or a longer one runs as `DelayPolicy::kFlexibleNoSooner`, even if it was
// posted as `kPrecise`.
constexpr TimeDelta kMaxPreciseDelay = Milliseconds(36);

// Records in a histogram which code has posted a task with a very long delay. Does so only for a
// small random share of the tasks.
void RecordIfLongDelayed(const Location& posted_from, TimeDelta delay) {
  // The cheap comparison comes first, so the random choice is made only for delays of 25 minutes
  // or more.
  if (delay < Minutes(25) || !ShouldRecordSubsampledMetric(0.001)) return;
  uint32_t hash = 0;
  // Tasks without source information are all recorded under the hash 0.
  if (posted_from.has_source_info())
    hash =
        HashMetricNameAs32Bits(StrCat({posted_from.file_name(), ":", posted_from.function_name()}));
  UmaHistogramSparse("Scheduling.DelayedTask.LongDelayedTaskPostedLocation",
                     static_cast<int32_t>(hash));
}

// Records for crash reports how many tasks a queue had before and after its cancelled tasks were
// removed.
class SizeCrashKeys {
 public:
  SizeCrashKeys(const char* before, const char* after)
      : before_(AllocateCrashKeyString(before, CrashKeySize::k32)),
        after_(AllocateCrashKeyString(after, CrashKeySize::k32)) {}

  // If the program crashes inside `remove`, the first key has the current size, while the second
  // one still has the value from the previous call.
  void SetAround(const TaskDeque& tasks, auto remove) const {
    SetCrashKeyString(before_, std::to_string(tasks.size()));
    remove();
    SetCrashKeyString(after_, std::to_string(tasks.size()));
  }

 private:
  CrashKeyString* const before_;
  CrashKeyString* const after_;
};

}  // namespace

// Remembers its own vote, while the queue only keeps the number of votes against it. The weak
// pointer turns votes into no-ops once the queue is closed.
class TaskQueueImpl::Voter final : public QueueEnabledVoter {
 public:
  explicit Voter(WeakPtr<TaskQueueImpl> queue) : queue_(std::move(queue)) {}
  // Withdraws a vote to disable. Otherwise the queue would stay disabled, because nobody else
  // could take that vote back.
  ~Voter() override { SetVoteToEnable(true); }

  void SetVoteToEnable(bool enable) override {
    // Only a changed vote counts. Calling this with false, false and true changes the queue's
    // count by +1, 0 and -1.
    if (std::exchange(enables_, enable) != enable && queue_)
      queue_->CountVotesToDisable(enable ? -1 : +1);
  }

 private:
  const WeakPtr<TaskQueueImpl> queue_;
  bool enables_ = true;
};

// `CreateTaskRunner` uses `poster_`, so `poster_` must stay declared before `task_runner_` in the
// class.
TaskQueueImpl::TaskQueueImpl(SequenceManagerImpl* manager, WakeUpQueue* wake_up_queue,
                             const Spec& spec)
    : manager_(manager),
      weak_manager_(manager->GetWeakPtr()),
      spec_(spec),
      poster_(MakeRefCounted<GuardedTaskPoster>(this, manager->associated_thread(),
                                                manager->AddReloadFlag(this))),
      task_runner_(CreateTaskRunner(0)),
      wake_up_queue_(wake_up_queue),
      immediate_work_queue_(this, WorkQueue::Type::kImmediate, manager->selector().immediate(),
                            manager->settings().default_priority),
      delayed_work_queue_(this, WorkQueue::Type::kDelayed, manager->selector().delayed(),
                          manager->settings().default_priority) {}

void TaskQueueImpl::UnregisterTaskQueue() {
  const ScopedTraceSlice slice("base", "TaskQueueImpl::UnregisterTaskQueue");
  // Destroying a task may delete the queue. So the tasks and handlers are first moved into local
  // variables, which are destroyed at the end of this function, when the queue is no longer used.
  voter_weak_factory_.InvalidateWeakPtrs();
  // The voters were cut off first because a late vote would reach `UpdateWakeUp`, which needs
  // `wake_up_queue_`.
  const GuardedTaskPoster::Remains remains = poster_->Close();
  LazyNow lazy_now(manager_->GetTickClock());
  // Withdraws the requested wake-up. This must happen while `wake_up_queue_` is still set.
  wake_up_queue_->SetNextWakeUpForQueue(this, lazy_now, std::nullopt);
  wake_up_queue_ = nullptr;
  throttler_ = nullptr;
  const TaskTimingHandler on_task_started = std::exchange(on_task_started_, nullptr);
  const TaskTimingHandler on_task_completed = std::exchange(on_task_completed_, nullptr);
  // The map is empty from here on. So a later `RemoveDelayedTask` finds nothing and returns before
  // it would use `wake_up_queue_`.
  const auto delayed_tasks = std::exchange(delayed_tasks_, {});
  const TaskDeque immediate_tasks = immediate_work_queue_.TakeAll();
  const TaskDeque ready_delayed_tasks = delayed_work_queue_.TakeAll();
}

std::unique_ptr<TaskQueue::QueueEnabledVoter> TaskQueueImpl::CreateQueueEnabledVoter() {
  CHECK(!IsUnregistered());
  return std::make_unique<Voter>(voter_weak_factory_.GetWeakPtr());
}

void TaskQueueImpl::CountVotesToDisable(int change) {
  const bool was_enabled = IsQueueEnabled();
  votes_to_disable_ += change;
  const bool enabled = IsQueueEnabled();
  // Only the steps between zero and one vote matter. If two voters disable the queue, the count
  // goes from 0 to 1, which has an effect, and then from 1 to 2, which has none.
  if (enabled == was_enabled) return;
  poster_->SetQueueEnabled(enabled);
  immediate_work_queue_.UpdateReadiness();
  delayed_work_queue_.UpdateReadiness();
  LazyNow lazy_now(manager_->GetTickClock());
  // For a disabled queue this cancels the wake-up, and for an enabled one it requests the wake-up
  // again.
  UpdateWakeUp(lazy_now);
  if (enabled && HasTaskToRunImmediatelyOrReadyDelayedTask() && !BlockedByFence()) OnUnblocked();
}

void TaskQueueImpl::PostDelayedTask(Task&& task, TimeDelta delay) {
  LazyNow lazy_now(manager_->GetTickClock());
  // With a delay of zero, the run time that the task already has is kept.
  if (!delay.is_zero()) task.delayed_run_time = lazy_now.Now() + delay;
  const TimeDelta time_left = task.delayed_run_time - lazy_now.Now();
  // For example, a precise task with 40 ms left becomes flexible, while one with 35 ms left stays
  // precise.
  if (task.delay_policy == DelayPolicy::kPrecise && time_left >= kMaxPreciseDelay)
    task.delay_policy = DelayPolicy::kFlexibleNoSooner;
  RecordIfLongDelayed(task.posted_from, time_left);
  task.queue_time = lazy_now.Now();
  // The cast keeps only the low 32 bits. `TaskOrder` allows for this by comparing the sign of the
  // difference.
  task.sequence_num = static_cast<int32_t>(manager_->GetNextSequenceNumber());
  manager_->WillQueueTask(&task);

  // `delayed_tasks_` has no lock, so only the queue's own thread may add the task directly.
  if (poster_->BelongsToCurrentThread()) {
    AddDelayedTask(std::move(task));
    UpdateWakeUp(lazy_now);
    TraceQueueSize();
    return;
  }
  // Must be read before `std::move` hands the task over to the callback.
  const uint8_t task_type = task.task_type;
  Task courier(FROM_HERE,
               BindOnce(&TaskQueueImpl::AcceptDelayedTask, Unretained(this), std::move(task)));
  // A nested run loop leaves the courier waiting, even if the delayed task itself is nestable.
  courier.nestable = false;
  courier.task_type = task_type;
  poster_->PostImmediateTask(std::move(courier));
}

void TaskQueueImpl::AcceptDelayedTask(Task task) {
  LazyNow lazy_now(manager_->GetTickClock());
  const bool is_due = task.earliest_delayed_run_time() <= lazy_now.Now();
  // Even a task that is already due goes through `delayed_tasks_`. Otherwise it might run before
  // delayed tasks that were due earlier.
  if (is_due) task.delayed_run_time = lazy_now.Now();
  AddDelayedTask(std::move(task));
  // Time has passed since the task was posted, so it may be due on arrival. Both branches update
  // the wake-up, since `MoveReadyDelayedTasksToWorkQueue` does so at its end.
  if (is_due)
    MoveReadyDelayedTasksToWorkQueue(lazy_now, manager_->GetNextSequenceNumber());
  else
    UpdateWakeUp(lazy_now);
  TraceQueueSize();
}

void TaskQueueImpl::TraceQueueSize() const {
  // Counting the tasks acquires the poster's lock, so this is done only while the category is
  // traced.
  if (TraceCategoryEnabled(kDetailTraceCategory))
    TraceCounter(kDetailTraceCategory, GetName(), static_cast<int32_t>(GetNumberOfPendingTasks()));
}

void TaskQueueImpl::AddDelayedTask(Task task) {
  manager_->AddLeewayToTask(&task);
  // The key is computed after the leeway was added and before the task is moved. The enqueue order
  // is still 0, so the map sorts by latest run time and then by sequence number.
  const TaskOrder order = task.order();
  // Gives the handle the key with which `RemoveDelayedTask` finds the task.
  if (task.cancellation) task.cancellation->delayed_order = order;
  delayed_tasks_.emplace(order, std::move(task));
}

void TaskQueueImpl::RemoveDelayedTask(const TaskOrder& order) {
  // A task that has already moved to the delayed work queue isn't found here. The work queue
  // destroys it later, because it is marked as cancelled.
  const auto removed = delayed_tasks_.extract(order);
  // The extracted node lives until the function returns, so the task is destroyed after the
  // wake-up was updated.
  if (!removed) return;
  LazyNow lazy_now(manager_->GetTickClock());
  UpdateWakeUp(lazy_now);
}

bool TaskQueueImpl::RemoveCancelledDelayedTasks(LazyNow& lazy_now, bool only_from_front) {
  std::vector<Task> cancelled;
  for (auto position = delayed_tasks_.begin(); position != delayed_tasks_.end();) {
    if (position->second.IsCancelled()) {
      // Moving the task out first keeps its arguments alive during the loop. Their destructors
      // could otherwise change the map while it is being iterated.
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
    // Cancelled tasks are taken out even if they aren't due. The loop stops at the first other
    // task whose earliest run time is still ahead.
    if (!is_cancelled && first.earliest_delayed_run_time() > lazy_now.Now()) break;
    Task task = std::move(first);
    delayed_tasks_.erase(delayed_tasks_.begin());
    if (is_cancelled) {
      cancelled.push_back(std::move(task));
      continue;
    }
    // Tasks that move together share this number, so their run times and sequence numbers decide
    // their order.
    task.enqueue_order = enqueue_order;
    // The fence must be set before the push, and after `enqueue_order`, which is part of its
    // position. With a fence requested for time 50 and tasks due at 40, 50 and 60, the first one
    // passes and the others wait. `SetFence` resets `delayed_fence_`, so this happens once.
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
  // The throttler is asked even if no delayed task is waiting, and may still return a time. It
  // isn't asked while the queue is disabled.
  if (throttler_ && IsQueueEnabled())
    wake_up = throttler_->GetNextAllowedWakeUp(lazy_now, wake_up,
                                               HasTaskToRunImmediatelyOrReadyDelayedTask());
  wake_up_queue_->SetNextWakeUpForQueue(this, lazy_now, wake_up);
}

void TaskQueueImpl::ResetThrottler() {
  throttler_ = nullptr;
  LazyNow lazy_now(manager_->GetTickClock());
  UpdateWakeUp(lazy_now);
}

std::optional<WakeUp> TaskQueueImpl::GetNextDesiredWakeUp() const {
  if (delayed_tasks_.empty() || !IsQueueEnabled()) return std::nullopt;
  const Task& first = delayed_tasks_.begin()->second;
  WakeUp wake_up = {first.delayed_run_time, first.leeway, first.delay_policy};
  // Changes only the returned copy. The task keeps its own policy.
  if (wake_up.delay_policy == DelayPolicy::kPrecise && IsOfLowPriority())
    wake_up.delay_policy = DelayPolicy::kFlexibleNoSooner;
  return wake_up;
}

void TaskQueueImpl::ReclaimMemory(LazyNow& lazy_now) {
  RemoveCancelledDelayedTasks(lazy_now, /*only_from_front=*/false);
  // Unlike in `delayed_tasks_`, cancelled tasks behind a live one stay in the work queues.
  delayed_work_queue_.RemoveCancelledTasksFromFront();
  immediate_work_queue_.RemoveCancelledTasksFromFront();
}

void TaskQueueImpl::RemoveCancelledTasks() {
  static const SizeCrashKeys incoming_keys("pre_rct_immediate_incoming_queue_size",
                                           "post_rct_immediate_incoming_queue_size");
  static const SizeCrashKeys immediate_keys("pre_rct_immediate_work_queue_size",
                                            "post_rct_immediate_work_queue_size");
  static const SizeCrashKeys delayed_keys("pre_rct_delayed_work_queue_size",
                                          "post_rct_delayed_work_queue_size");
  // Declared outside the callback so that the tasks are destroyed after the lock is released.
  std::vector<Task> cancelled;
  poster_->WithIncomingTasks([&](TaskDeque& tasks) {
    incoming_keys.SetAround(tasks, [&] { cancelled = ExtractCancelledTasks(tasks); });
  });
  immediate_keys.SetAround(immediate_work_queue_.tasks(),
                           [this] { immediate_work_queue_.RemoveAllCancelledTasks(); });
  delayed_keys.SetAround(delayed_work_queue_.tasks(),
                         [this] { delayed_work_queue_.RemoveAllCancelledTasks(); });
}

void TaskQueueImpl::OnIncomingTasks() {
  // If the work queue isn't empty, it takes the new tasks later, when it becomes empty.
  if (immediate_work_queue_.tasks().empty())
    immediate_work_queue_.TakeImmediateIncomingQueueTasks();
  if (throttler_ && IsQueueEnabled()) throttler_->OnHasImmediateTask();
}

void TaskQueueImpl::TakeImmediateIncomingQueueTasks(TaskDeque* tasks) {
  poster_->TakeIncomingTasks(tasks);
  if (!delayed_fence_) return;
  tasks->ForEach([this](const Task& task) {
    // `SetFence` resets `delayed_fence_` during the iteration, so it is checked again for each
    // task, and only the first match sets the fence.
    if (delayed_fence_ && task.queue_time >= *delayed_fence_) SetFence(task.order());
  });
}

void TaskQueueImpl::RequeueDeferredNonNestableTask(Task task, WorkQueue::Type type) {
  // The task is then destroyed with the parameter instead of entering a closed queue.
  if (IsUnregistered()) return;
  (type == WorkQueue::Type::kImmediate ? immediate_work_queue_ : delayed_work_queue_)
      .PushToFront(std::move(task));
}

size_t TaskQueueImpl::GetNumberOfPendingTasks() const {
  // Includes cancelled tasks that weren't removed yet. A delayed task on its way from another
  // thread counts through its courier.
  return immediate_work_queue_.tasks().size() + delayed_work_queue_.tasks().size() +
         delayed_tasks_.size() +
         poster_->WithIncomingTasks([](const TaskDeque& tasks) { return tasks.size(); });
}

bool TaskQueueImpl::HasTaskToRunImmediatelyOrReadyDelayedTask() const {
  if (!immediate_work_queue_.tasks().empty() || !delayed_work_queue_.tasks().empty()) return true;
  if (!delayed_tasks_.empty() &&
      delayed_tasks_.begin()->second.delayed_run_time <= manager_->GetTickClock()->NowTicks())
    return true;
  return FirstIncomingOrder().has_value();
}

std::optional<TaskOrder> TaskQueueImpl::FirstIncomingOrder() const {
  // The position is copied while the lock is held, so no reference into the list leaves the
  // callback.
  return poster_->WithIncomingTasks([](const TaskDeque& incoming) {
    return incoming.empty() ? std::nullopt : std::optional(incoming.front().order());
  });
}

bool TaskQueueImpl::IsOfLowPriority() const {
  return GetQueuePriority() > manager_->settings().default_priority;
}

void TaskQueueImpl::SetQueuePriority(uint8_t priority) {
  CHECK(priority < manager_->settings().priority_count);
  if (priority == GetQueuePriority()) return;
  const bool was_of_low_priority = IsOfLowPriority();
  immediate_work_queue_.SetPriority(priority);
  delayed_work_queue_.SetPriority(priority);
  // At low priority, every lower `enqueue_order` counts as possibly delayed. If the priority rises
  // again and the new number is 90, a waiting task 80 is still reported as delayed, but a later
  // task 95 isn't.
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
  // Must come first, because `SetFence` resets `delayed_fence_` and would discard the new time.
  RemoveFence();
  delayed_fence_ = time;
}

void TaskQueueImpl::SetFence(std::optional<TaskOrder> fence) {
  delayed_fence_.reset();
  const std::optional<TaskOrder> previous = std::exchange(fence_, fence);
  bool unblocked = immediate_work_queue_.SetFence(fence);
  // `|=` doesn't short-circuit, so both work queues always get the fence.
  unblocked |= delayed_work_queue_.SetFence(fence);
  if (previous) {
    const std::optional<TaskOrder> first = FirstIncomingOrder();
    // The work queues don't know the incoming tasks, so the first of these is checked here. If the
    // fence moves from 10 to 20, a task at 12 is unblocked. If it moves to 11, the task still
    // waits.
    unblocked |= first && *first > *previous && (!fence || *first < *fence);
  }
  if (unblocked && IsQueueEnabled()) OnUnblocked();
}

void TaskQueueImpl::OnUnblocked() {
  // At low priority, the maximum value must stay in place.
  if (!IsOfLowPriority()) runnable_since_ = manager_->GetNextSequenceNumber();
  manager_->OnWorkUnblocked();
}

bool TaskQueueImpl::HasActiveFence() const {
  // A requested fence counts as active once its time has passed, even if no task has reached it
  // yet.
  if (delayed_fence_) return *delayed_fence_ < manager_->GetTickClock()->NowTicks();
  return fence_.has_value();
}

bool TaskQueueImpl::BlockedByFence() const {
  if (!immediate_work_queue_.BlockedByFence() || !delayed_work_queue_.BlockedByFence())
    return false;
  const std::optional<TaskOrder> first = FirstIncomingOrder();
  // `fence_` is set here, because both work queues got the same fence and report being blocked by
  // it.
  return !first || *first > *fence_;
}

}  // namespace base::sequence_manager
