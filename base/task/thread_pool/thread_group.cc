/*
 * Runs queued sequences on a set of workers whose size follows the load. `Push` queues a sequence
 * and wakes or makes workers; each worker takes one in `TakeWork`, runs a task and comes back
 * through `SwapProcessedSequence`, which queues the sequence again if it has more.
 * `EnsureEnoughWorkers` is the centre: whatever changes the queue or raises a limit calls it
 * afterwards. Tasks that block are excused from the limits, at once or by a delayed adjustment, so
 * that others can run. The state is guarded by one lock, and `Commands` puts off wake-ups, thread
 * starts and joins until it is free.
 */
#include "base/task/thread_pool/thread_group.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/core/histogram_functions.h"
#include "base/core/scoped_blocking_call.h"
#include "base/core/trace_event.h"
#include "base/diagnostics/check_error.h"
#include "base/features.h"
#include "base/functional/bind.h"
#include "base/task/thread_pool/task_router.h"
#include "base/task/thread_pool/worker_thread.h"

namespace base {
namespace {

// Shorter blocking calls don't let other tasks run instead.
constexpr FeatureParam<TimeDelta> kMayBlockThreshold = {kThreadPoolForegroundBlockingTimeouts,
                                                        "MayBlockThreshold", Seconds(1)};
// The time from a request to the adjustment. By default it is longer than the threshold: a task
// that is blocked at the request and stays so has been blocked for at least 1.2 s by then, over
// the 1 s needed, so one round is enough.
constexpr FeatureParam<TimeDelta> kBlockedWorkersPoll = {kThreadPoolForegroundBlockingTimeouts,
                                                         "BlockedWorkersPoll", Milliseconds(1200)};
constexpr TimeDelta kBackgroundMayBlockThreshold = Seconds(10);
// Longer than the threshold above for the same reason.
constexpr TimeDelta kBackgroundBlockedWorkersPoll = Seconds(12);

}  // namespace

// What runs on a worker. Guarded by the group's lock, like the worker's own fields.
struct ThreadGroup::RunningTask {
  // A background task takes a place under both limits, any other only under the general one. This
  // is settled here for the whole run, even if the sequence's priority changes meanwhile.
  // Destroying the object gives back the places and any excuse.
  RunningTask(ThreadGroup& group, const Sequence& sequence)
      : shutdown_behavior(sequence.traits().shutdown_behavior()), slot(group.tasks_) {
    if (sequence.priority() == ThreadType::kBackground)
      best_effort_slot.emplace(group.best_effort_tasks_);
  }

  // A null time stands for a task that isn't blocked.
  bool is_blocked() const { return !blocked_since.is_null(); }
  void SetBlockedSince(TimeTicks time) {
    blocked_since = time;
    slot.SetBlocked(is_blocked());
    if (best_effort_slot) best_effort_slot->SetBlocked(is_blocked());
  }

  // Lets another task run beside this one.
  void Excuse() {
    slot.Excuse();
    if (best_effort_slot) best_effort_slot->Excuse();
  }
  void TakeExcuseBack() {
    slot.TakeExcuseBack();
    if (best_effort_slot) best_effort_slot->TakeExcuseBack();
  }

  const TaskShutdownBehavior shutdown_behavior;
  TimeTicks blocked_since;
  TaskSlot slot;
  std::optional<TaskSlot> best_effort_slot;
};

class ThreadGroup::Worker final : public WorkerThread, private BlockingObserver {
 public:
  Worker(ThreadGroup& group, size_t number, bool is_surplus)
      : WorkerThread(group.type_, group.tracker_),
        number(number),
        is_surplus(is_surplus),
        group_(group) {}

  const size_t number;
  // The group had enough threads when this one was made.
  const bool is_surplus;

  // Cleared by whoever takes the worker to wake it, which is how `GetWork` tells a real wake-up
  // from a sleep that ran out.
  bool is_idle = false;
  // Since when other idle workers would be woken before this one.
  TimeTicks unused_since;
  std::optional<RunningTask> task;

 private:
  void OnMainEntry() override {
    PlatformThread::SetName(group_.thread_name_);
    SetBlockingObserverForCurrentThread(this);
  }
  RegisteredSequence GetWork() override { return group_.GetWork(*this); }
  // Called after each task, with the sequence if it has more of them and null otherwise.
  RegisteredSequence SwapProcessedSequence(RegisteredSequence processed) override {
    return group_.SwapProcessedSequence(std::move(processed), *this);
  }
  void OnUnnecessaryWakeUp() override {
    UmaHistogramBoolean(group_.unnecessary_wake_up_histogram_.c_str(), true);
    TraceInstantEvent("wakeup.flow", "ThreadPool.UnnecessaryWakeup");
  }
  TimeDelta GetSleepTimeout() const override {
    // A little longer than the reclaim time, so that a worker which was unused from the start of
    // its sleep is past that time when it wakes: with 30 s it sleeps for 33 s. The others sleep
    // until they are woken.
    return is_surplus ? group_.reclaim_time_ * 1.1 : TimeDelta::Max();
  }

  void BlockingStarted(BlockingType type) override {
    UpdateThreadType();
    group_.OnBlockingStarted(*this, type);
  }
  void BlockingTypeUpgraded() override { group_.OnBlockingTypeUpgraded(*this); }
  void BlockingEnded() override { group_.OnBlockingEnded(*this); }

  ThreadGroup& group_;
};

// What a locked section decides and what must wait until the lock is free. Declared before the
// lock is taken, so that it goes after that.
class ThreadGroup::Commands {
 public:
  explicit Commands(ThreadGroup& group) : group_(group) {}
  // Runs after the lock is released. `StartWorker` takes the lock itself, and `Join` waits for
  // another thread. A new worker can be in both lists and is then woken before it is started, so
  // that wake-up must not get lost.
  ~Commands() {
    for (const auto& worker : to_wake) worker->WakeUp();
    for (const auto& worker : to_start) group_.StartWorker(*worker);
    if (schedule_adjustment) group_.ScheduleAdjustment();
    if (to_join) to_join->Join();
  }

  std::vector<scoped_refptr<Worker>> to_wake;
  std::vector<scoped_refptr<Worker>> to_start;
  scoped_refptr<Worker> to_join;
  bool schedule_adjustment = false;

 private:
  ThreadGroup& group_;
};

ThreadGroup::ThreadGroup(std::string_view label, std::string_view histogram_label, ThreadType type,
                         TaskTracker& tracker, TaskRouter& router)
    : thread_name_("ThreadPool" + std::string(label) + "Worker"),
      unnecessary_wake_up_histogram_("ThreadPool.UnnecessaryWakeup." +
                                     std::string(histogram_label)),
      type_(type),
      tracker_(tracker),
      router_(router) {}

ThreadGroup::~ThreadGroup() = default;

void ThreadGroup::Start(const Settings& settings) {
  const bool is_background = type_ == ThreadType::kBackground;
  Commands commands(*this);
  const AutoLock hold(lock_);
  may_block_threshold_ =
      is_background ? kBackgroundMayBlockThreshold : kMayBlockThreshold.GetWithoutCache();
  adjustment_period_ =
      is_background ? kBackgroundBlockedWorkersPoll : kBlockedWorkersPoll.GetWithoutCache();
  reclaim_time_ = settings.reclaim_time;
  service_runner_ = settings.service_runner;
  // Stays fixed while `tasks_.max` moves with the excuses. It decides which workers count as
  // surplus.
  initial_max_tasks_ = std::min(settings.max_tasks, kMaxWorkers);
  tasks_.max = settings.max_tasks;
  best_effort_tasks_.max = settings.max_best_effort_tasks;
  // Takes care of what was pushed before; until now the limit of 0 made this return early.
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::Push(RegisteredSequence sequence) {
  {
    Commands commands(*this);
    const AutoLock hold(lock_);
    if (!joined_) {
      queue_.Push(std::move(sequence));
      return EnsureEnoughWorkers(commands);
    }
  }
  // After `Join` no worker would take the sequence. It goes through the tracker on this thread,
  // with the lock free, since tasks or their destructors may call the group.
  RunHere(std::move(sequence));
}

RegisteredSequence ThreadGroup::Remove(const Sequence& sequence) {
  const AutoLock hold(lock_);
  return queue_.Remove(sequence);
}

void ThreadGroup::OnCanRunPolicyChanged() {
  Commands commands(*this);
  const AutoLock hold(lock_);
  EnsureEnoughWorkers(commands);
}

// From here on tasks are excused without waiting for an adjustment. That makes room for tasks that
// shutdown waits for: if four tasks fill a limit of 4 and all are blocked, the limit becomes 8.
void ThreadGroup::OnShutdownStarted() {
  Commands commands(*this);
  const AutoLock hold(lock_);
  shutdown_started_ = true;
  for (const auto& worker : workers_)
    if (worker->task && (worker->task->is_blocked() || IsAbandoned(*worker->task)))
      worker->task->Excuse();
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::Join() {
  std::vector<scoped_refptr<Worker>> workers;
  SequenceQueue queue;
  {
    const AutoLock hold(lock_);
    // Set in the same locked section that empties the queue, so a later `Push` sees it and runs
    // its sequence itself.
    joined_ = true;
    workers = workers_;
    if (retired_worker_) workers.push_back(std::move(retired_worker_));
    std::swap(queue, queue_);
  }
  // All are told before the first is waited for, so that they end side by side. The lock is free,
  // as they need it to finish.
  for (const auto& worker : workers) worker->TellToEnd();
  for (const auto& worker : workers) worker->Join();
  while (!queue.empty()) RunHere(queue.Pop());
}

RegisteredSequence ThreadGroup::GetWork(Worker& worker) {
  Commands commands(*this);
  const AutoLock hold(lock_);
  if (!worker.is_idle) return TakeWork(worker, commands);
  // Nobody woke it.
  if (worker.is_surplus && !worker.unused_since.is_null() && !joined_ &&
      TimeTicks::Now() - worker.unused_since >= reclaim_time_) {
    // A thread can't join itself, so this one is left for the next to retire, which joins its
    // predecessor here. The reference must be taken before `Forget` drops the group's own.
    commands.to_join = std::exchange(retired_worker_, scoped_refptr<Worker>(&worker));
    Forget(worker);
    worker.TellToEnd();
  }
  return {};
}

RegisteredSequence ThreadGroup::SwapProcessedSequence(RegisteredSequence processed,
                                                      Worker& worker) {
  // Its priority may have changed.
  if (processed) {
    ThreadGroup& group = router_.GroupFor(*processed);
    // Done before this group's lock is taken, so that the locks of two groups are never held
    // together here. The move leaves `processed` null, and the push below is skipped.
    if (&group != this) group.Push(std::move(processed));
  }
  Commands commands(*this);
  const AutoLock hold(lock_);
  // Frees the task's places first, so that `TakeWork` can give them to the next one. The sequence
  // is queued again before the choice, so a more important one goes ahead of it.
  worker.task.reset();
  if (processed) queue_.Push(std::move(processed));
  return TakeWork(worker, commands);
}

RegisteredSequence ThreadGroup::TakeWork(Worker& worker, Commands& commands) {
  // Includes this worker. After an excuse was taken back there can be more awake than allowed, say
  // five with a limit of 4; the first to come here then goes idle.
  const size_t awake = workers_.size() - idle_workers_.size();
  if (awake > tasks_.max || !CanRunNext()) {
    MakeIdle(worker);
    return {};
  }
  RegisteredSequence sequence = queue_.Pop();
  // Must come before the call below, which would otherwise count this sequence neither as queued
  // nor as running.
  worker.task.emplace(*this, *sequence);
  EnsureEnoughWorkers(commands);
  return sequence;
}

bool ThreadGroup::CanRunNext() const {
  if (queue_.empty() || !tracker_.CanRunPriority(queue_.top_priority())) return false;
  // The queue puts the most important first, so a background sequence at the top means that
  // nothing else waits behind it.
  return queue_.top_priority() != ThreadType::kBackground ||
         best_effort_tasks_.running < best_effort_tasks_.max;
}

// What the policy holds back counts as 0, so that no worker is woken for it. The policy treats
// everything above `kBackground` alike, so asking for `kDefault` answers for the rest.
ThreadGroup::QueuedTasks ThreadGroup::CountRunnable() const {
  const size_t best_effort = queue_.best_effort_size();
  return {
      .best_effort = tracker_.CanRunPriority(ThreadType::kBackground) ? best_effort : 0,
      .others = tracker_.CanRunPriority(ThreadType::kDefault) ? queue_.size() - best_effort : 0};
}

// Compares the workers that are awake with those the tasks call for. Say 3 tasks run, 1 of them
// best-effort, with limits of 8 and 2, while 5 best-effort and 4 other sequences wait. Best-effort
// work then counts 2, the rest 2 + 4 = 6, so 8 are wanted; 3 are awake, and 2 more are woken now.
void ThreadGroup::EnsureEnoughWorkers(Commands& commands) {
  if (tasks_.max == 0 || joined_) return;

  const QueuedTasks queued = CountRunnable();
  // No more than the limit allows, but at least what runs already: that can be over the limit once
  // an excuse was taken back.
  const size_t best_effort =
      std::max(std::min(best_effort_tasks_.running + queued.best_effort, best_effort_tasks_.max),
               best_effort_tasks_.running);
  const size_t others = tasks_.running - best_effort_tasks_.running + queued.others;
  const size_t wanted = std::min({best_effort + others, tasks_.max, kMaxWorkers});
  const size_t awake = workers_.size() - idle_workers_.size();

  // Not more at once: those that wake up call this again.
  const size_t to_wake = awake < wanted ? std::min<size_t>(wanted - awake, 2) : 0;
  for (size_t i = 0; i < to_wake; ++i) {
    // Leaves at least one idle worker for the next line. If there is none, all workers are awake,
    // and fewer than `wanted`, so there is room to make one.
    EnsureIdleWorker(commands);
    commands.to_wake.push_back(TakeIdleWorker());
  }
  // Keeps one worker in reserve for the next push.
  if (awake == wanted) EnsureIdleWorker(commands);

  const bool more_best_effort =
      best_effort_tasks_.running + queued.best_effort > best_effort_tasks_.max;
  // The 1 stands for a task yet to come: with a limit of 4 and four running, one of them blocked,
  // the adjustment is requested though the queue is empty. It would change nothing if no task were
  // blocked and not excused, hence the checks of `blocked`.
  const bool more_tasks = tasks_.running + queued.best_effort + queued.others + 1 > tasks_.max;
  if ((more_best_effort && best_effort_tasks_.blocked) || (more_tasks && tasks_.blocked))
    RequestAdjustment(commands);
}

void ThreadGroup::RequestAdjustment(Commands& commands) {
  // At most one adjustment is under way; `AdjustMaxTasks` clears the flag.
  if (!std::exchange(adjustment_scheduled_, true)) commands.schedule_adjustment = true;
}

void ThreadGroup::EnsureIdleWorker(Commands& commands) {
  if (!idle_workers_.empty() || workers_.size() >= std::min(tasks_.max, kMaxWorkers)) return;
  // With an initial limit of 4, a worker made while four exist is surplus.
  const bool is_surplus = workers_.size() >= initial_max_tasks_;
  workers_.push_back(MakeRefCounted<Worker>(*this, next_worker_number_++, is_surplus));
  MakeIdle(*workers_.back());
  commands.to_start.push_back(workers_.back());
}

// Keeps the falling order and starts the unused time of whichever worker now has another before
// it. With 7, 5 and 2 idle, worker 4 goes between 5 and 2 and its own time starts. Worker 1 goes
// to the end instead, and the time of 2 starts.
void ThreadGroup::MakeIdle(Worker& worker) {
  worker.is_idle = true;
  const auto place = std::find_if(idle_workers_.begin(), idle_workers_.end(),
                                  [&](Worker* other) { return other->number < worker.number; });
  const bool is_next = place == idle_workers_.end();
  Worker* unused = &worker;
  if (is_next) unused = idle_workers_.empty() ? nullptr : idle_workers_.back();
  if (unused) unused->unused_since = TimeTicks::Now();
  idle_workers_.insert(place, &worker);
}

// Takes the lowest number, so that newer workers stay unused long enough to retire. The one that
// is now last would be woken next and no longer counts as unused. The list must not be empty.
ThreadGroup::Worker* ThreadGroup::TakeIdleWorker() {
  Worker* worker = idle_workers_.back();
  idle_workers_.pop_back();
  worker->is_idle = false;
  if (!idle_workers_.empty()) idle_workers_.back()->unused_since = TimeTicks();
  return worker;
}

// Drops the group's reference, so the caller needs another one. The worker no longer counts as
// awake or idle.
void ThreadGroup::Forget(Worker& worker) {
  std::erase(idle_workers_, &worker);
  std::erase(workers_, &worker);
}

void ThreadGroup::StartWorker(Worker& worker) {
  // If the thread can't be made, the group goes on without this worker as long as others exist or
  // nothing waits. An adjustment is requested for what is queued, as that looks for workers again
  // later.
  if (worker.Start()) return;
  {
    Commands commands(*this);
    const AutoLock hold(lock_);
    const bool is_last_hope = workers_.size() == 1 && !queue_.empty();
    if (!is_last_hope) {
      Forget(worker);
      if (!queue_.empty()) RequestAdjustment(commands);
      return;
    }
  }
  // What is queued would wait for ever, and shutdown with it.
  PCHECK(worker.Start());
}

void ThreadGroup::ScheduleAdjustment() {
  // The task doesn't keep the group alive, so the group must outlive it.
  service_runner_->PostDelayedTask(
      FROM_HERE, BindOnce(&ThreadGroup::AdjustMaxTasks, Unretained(this)), adjustment_period_);
}

void ThreadGroup::AdjustMaxTasks() {
  Commands commands(*this);
  const AutoLock hold(lock_);
  // Cleared before `EnsureEnoughWorkers`, which may request the next round if tasks are still
  // blocked.
  adjustment_scheduled_ = false;
  const TimeTicks blocked_long = TimeTicks::Now() - may_block_threshold_;
  for (const auto& worker : workers_)
    if (worker->task && worker->task->is_blocked() && worker->task->blocked_since <= blocked_long)
      worker->task->Excuse();
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::OnBlockingStarted(Worker& worker, BlockingType type) {
  Commands commands(*this);
  const AutoLock hold(lock_);
  // The worker can also block between tasks, where no place is taken.
  if (!worker.task) return;
  worker.task->SetBlockedSince(TimeTicks::Now());
  // Raises only the general limit at once. The best-effort limit waits until the threshold has
  // passed, as both do for a call that may block.
  if (type == BlockingType::kWillBlock) worker.task->slot.Excuse();
  // Nobody adjusts anything any more.
  if (shutdown_started_) worker.task->Excuse();
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::OnBlockingTypeUpgraded(Worker& worker) {
  Commands commands(*this);
  const AutoLock hold(lock_);
  if (!worker.task) return;
  // `blocked_since` stays, so the time up to the threshold still counts from the start of the
  // call.
  worker.task->slot.Excuse();
  EnsureEnoughWorkers(commands);
}

// Wakes nobody, as limits can only fall here. More tasks than the limit may run for a while, until
// workers go idle in `TakeWork`. An abandoned task keeps its excuse, so that it takes no place
// from those that shutdown waits for.
void ThreadGroup::OnBlockingEnded(Worker& worker) {
  const AutoLock hold(lock_);
  if (!worker.task) return;
  worker.task->SetBlockedSince(TimeTicks());
  if (!IsAbandoned(*worker.task)) worker.task->TakeExcuseBack();
}

bool ThreadGroup::IsAbandoned(const RunningTask& task) const {
  return shutdown_started_ && task.shutdown_behavior == TaskShutdownBehavior::kContinueOnShutdown;
}

void ThreadGroup::RunHere(RegisteredSequence sequence) {
  while (sequence) sequence = tracker_.RunNextTask(std::move(sequence));
}

}  // namespace base
