#include "base/scheduler/thread_pool/thread_group.h"

#include <algorithm>
#include <utility>

#include "base/core/histogram_functions.h"
#include "base/core/scoped_blocking_call.h"
#include "base/core/trace_event.h"
#include "base/diagnostics/check_error.h"
#include "base/features.h"
#include "base/functional/bind.h"
#include "base/metrics/field_trials/field_trial_params.h"
#include "base/profiler/thread_group_profiler.h"
#include "base/scheduler/thread_pool/task_router.h"
#include "base/scheduler/thread_pool/worker_thread.h"
#include "base/task/thread_pool_instance.h"

namespace base {
namespace {

// How long a `kMayBlock` call must last before another task may run in place of the blocked one.
constinit const FeatureParam<TimeDelta> kMayBlockThreshold = {kThreadPoolForegroundBlockingTimeouts,
                                                              "MayBlockThreshold", Seconds(1)};
constinit const FeatureParam<TimeDelta> kBlockedWorkersPoll = {
    kThreadPoolForegroundBlockingTimeouts, "BlockedWorkersPoll", Milliseconds(1200)};
constexpr TimeDelta kBackgroundMayBlockThreshold = Seconds(10);
constexpr TimeDelta kBackgroundBlockedWorkersPoll = Seconds(12);

constexpr size_t kMaxWorkers = 256;

// The group to which the current thread belongs. Null if the thread isn't a worker of any group.
constinit thread_local const ThreadGroup* t_current_group = nullptr;

}  // namespace

// A thread of the group. The group's lock guards the public members.
class ThreadGroup::Worker final : public WorkerThread, private BlockingObserver {
 public:
  Worker(ThreadGroup& group, size_t number, bool is_surplus)
      : WorkerThread(Kind::kPooled, group.type_, group.tracker_),
        number(number),
        is_surplus(is_surplus),
        group_(group) {}

  const size_t number;
  // Whether the group already had `initial_max_tasks_` threads when it created this one.
  const bool is_surplus;

  bool is_idle = false;
  // The time since which the group hasn't needed this worker: the worker is idle, and the group
  // would wake another idle worker first. Null if the group needs the worker.
  TimeTicks unused_since;
  std::optional<RunningTask> task;

 private:
  void OnMainEntry() override {
    if (group_.observer_) group_.observer_->OnWorkerThreadMainEntry();
    PlatformThread::SetName(group_.thread_name_);
    if (group_.profiler_) group_.profiler_->OnWorkerThreadStarted(this);
    t_current_group = &group_;
    SetBlockingObserverForCurrentThread(this);
  }
  void OnMainExit() override {
    if (group_.profiler_) group_.profiler_->OnWorkerThreadExiting(this);
    if (group_.observer_) group_.observer_->OnWorkerThreadMainExit();
  }
  PooledTask GetWork() override {
    PooledTask task = group_.GetWork(*this);
    if (group_.profiler_ && task) group_.profiler_->OnWorkerThreadActive(this);
    return task;
  }
  PooledTask SwapTask(PooledTask&& next_of_sequence) override {
    PooledTask task = group_.SwapTask(std::move(next_of_sequence), *this);
    if (group_.profiler_ && !task) group_.profiler_->OnWorkerThreadIdle(this);
    return task;
  }
  void OnUnnecessaryWakeUp() override {
    UmaHistogramBoolean(group_.unnecessary_wake_up_histogram_.c_str(), true);
    TraceInstantEvent("wakeup.flow", "ThreadPool.UnnecessaryWakeup");
  }
  TimeDelta GetSleepTimeout() const override {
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

// Collects actions that must wait until `lock_` is released, such as waking a worker. The
// destructor performs these actions. So declare an object of this class before taking the lock:
// then the lock is released before the destructor runs.
class ThreadGroup::Commands {
 public:
  explicit Commands(ThreadGroup& group) : group_(group) {}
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
  if (ThreadGroupProfiler::IsProfilingEnabled())
    profiler_ =
        std::make_unique<ThreadGroupProfiler>(settings.service_runner, static_cast<int64_t>(type_));
  Commands commands(*this);
  const AutoLock hold(lock_);
  may_block_threshold_ = settings.may_block_threshold.value_or(
      is_background ? kBackgroundMayBlockThreshold : kMayBlockThreshold.Get());
  adjustment_period_ = is_background ? kBackgroundBlockedWorkersPoll : kBlockedWorkersPoll.Get();
  reclaim_time_ = settings.reclaim_time;
  service_runner_ = settings.service_runner;
  initial_max_tasks_ = std::min(settings.max_tasks, kMaxWorkers);
  observer_ = settings.observer;
  tasks_.max = baseline_max_tasks_ = settings.max_tasks;
  best_effort_tasks_.max = settings.max_best_effort_tasks;
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::SetMaxTasks(size_t max_tasks) {
  Commands commands(*this);
  const AutoLock hold(lock_);
  const size_t excused = tasks_.max - baseline_max_tasks_;
  baseline_max_tasks_ = std::min(max_tasks, initial_max_tasks_);
  tasks_.max = baseline_max_tasks_ + excused;
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::Push(PooledTask&& task) {
  {
    const AutoLock hold(inbox_lock_);
    inbox_.Push(std::move(task));
    inbox_rank_.store(inbox_.top_rank(), std::memory_order_relaxed);
  }
  if (is_fully_awake_.load(std::memory_order_relaxed)) return;
  {
    Commands commands(*this);
    const AutoLock hold(lock_);
    if (!joined_) return EnsureEnoughWorkers(commands);
  }
  RunAllHere();
}

PooledTask ThreadGroup::Remove(const PooledSequencedTaskRunner& sequence) {
  const AutoLock hold(lock_);
  EmptyInbox();
  return queue_.Remove(sequence);
}

bool ThreadGroup::ShouldYield(ThreadType priority, size_t worker_count) {
  if (t_current_group && t_current_group != this) return true;
  if (!tracker_.CanRunPriority(priority)) return true;
  const AutoLock hold(lock_);
  EmptyInbox();
  if (tasks_.running < tasks_.max || queue_.empty()) return false;
  const PooledTask& next = queue_.top();
  if (next.priority == ThreadType::kBackground || next.priority < priority) return false;
  // Don't yield to a job that has only one thread fewer than the job of the calling thread. The two
  // jobs would just swap their numbers of threads.
  if (next.priority == priority && worker_count <= next.worker_count + 1u) return false;
  return std::exchange(yielded_to_, next.sequence_num) != next.sequence_num;
}

void ThreadGroup::OnCanRunPolicyChanged() {
  Commands commands(*this);
  const AutoLock hold(lock_);
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::OnShutdownStarted() {
  if (profiler_) profiler_->Shutdown();
  Commands commands(*this);
  const AutoLock hold(lock_);
  shutdown_started_ = true;
  for (const auto& worker : workers_) {
    if (!worker->task) continue;
    RunningTask& task = *worker->task;
    if (task.shutdown_behavior == TaskShutdownBehavior::kSkipOnShutdown)
      task.shutdown_blocker = tracker_.BlockShutdown();
    task.SetExcused(!task.blocked_since().is_null() || IsAbandoned(task));
  }
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::Join() {
  std::vector<scoped_refptr<Worker>> workers;
  {
    const AutoLock hold(lock_);
    joined_ = true;
    is_fully_awake_ = false;
    workers = workers_;
    if (retired_worker_) workers.push_back(std::move(retired_worker_));
  }
  for (const auto& worker : workers) worker->TellToEnd();
  for (const auto& worker : workers) worker->Join();
  RunAllHere();
}

bool ThreadGroup::IsIdleForTesting() {
  const AutoLock hold(lock_);
  EmptyInbox();
  return tasks_.running == 0 && queue_.empty();
}

PooledTask ThreadGroup::GetWork(Worker& worker) {
  Commands commands(*this);
  const AutoLock hold(lock_);
  if (!worker.is_idle) return TakeWork(worker, commands);
  // The worker is still idle, so nobody has woken it: its sleep has timed out.
  if (worker.is_surplus && !worker.unused_since.is_null() && !joined_ &&
      TimeTicks::Now() - worker.unused_since >= reclaim_time_) {
    commands.to_join = std::exchange(retired_worker_, scoped_refptr<Worker>(&worker));
    Forget(worker);
    worker.TellToEnd();
  }
  return {};
}

PooledTask ThreadGroup::SwapTask(PooledTask&& next_of_sequence, Worker& worker) {
  if (next_of_sequence) {
    // The sequence's priority may have changed, so that another group has to run the task.
    ThreadGroup& group =
        router_.GroupFor(next_of_sequence.priority, next_of_sequence.traits.thread_policy());
    if (&group != this) group.Push(std::move(next_of_sequence));
  }
  Commands commands(*this);
  const AutoLock hold(lock_);
  worker.task.reset();
  if (next_of_sequence) queue_.Push(std::move(next_of_sequence));
  return TakeWork(worker, commands);
}

PooledTask ThreadGroup::TakeWork(Worker& worker, Commands& commands) {
  if (awake_workers() > tasks_.max || !HasWork()) {
    MakeIdle(worker);
    return {};
  }
  PooledTask task = queue_.Pop();
  worker.task.emplace(task, tasks_, best_effort_tasks_);
  EnsureEnoughWorkers(commands);
  return task;
}

bool ThreadGroup::HasWork() {
  if (inbox_rank_.load(std::memory_order_relaxed) > queue_.top_rank()) EmptyInbox();
  if (CanRunNext()) return true;
  // There seems to be nothing to do, and the worker may fall asleep. From now on, a thread that
  // posts a task must look for a worker to wake. A task that was posted shortly before may still be
  // in the inbox, so look there once more.
  is_fully_awake_ = false;
  EmptyInbox();
  return CanRunNext();
}

bool ThreadGroup::CanRunNext() const {
  const std::optional<ThreadType> priority = queue_.top_priority();
  if (!priority || !tracker_.CanRunPriority(*priority)) return false;
  return priority != ThreadType::kBackground || best_effort_tasks_.running < best_effort_tasks_.max;
}

void ThreadGroup::EmptyInbox() {
  const AutoLock hold(inbox_lock_);
  if (queue_.size() < inbox_.size()) std::swap(queue_, inbox_);
  while (!inbox_.empty()) queue_.Push(inbox_.Pop());
  inbox_rank_.store(0, std::memory_order_relaxed);
}

size_t ThreadGroup::max_workers() const { return std::min(tasks_.max, kMaxWorkers); }

bool ThreadGroup::IsFullyAwake() const {
  return awake_workers() >= max_workers() && tasks_.blocked == 0 && best_effort_tasks_.blocked == 0;
}

void ThreadGroup::EnsureEnoughWorkers(Commands& commands) {
  if (tasks_.max == 0 || joined_) return;
  is_fully_awake_ = IsFullyAwake();
  if (is_fully_awake_) return;

  EmptyInbox();
  const size_t waiting_best_effort =
      tracker_.CanRunPriority(ThreadType::kBackground) ? queue_.best_effort_size() : 0;
  const size_t waiting_others =
      tracker_.CanRunPriority(ThreadType::kDefault) ? queue_.size() - queue_.best_effort_size() : 0;
  const size_t best_effort = best_effort_tasks_.running + waiting_best_effort;
  const size_t others = tasks_.running - best_effort_tasks_.running + waiting_others;
  const size_t allowed_best_effort =
      std::min(best_effort, std::max(best_effort_tasks_.max, best_effort_tasks_.running));
  const size_t wanted = std::min(allowed_best_effort + others, max_workers());

  const size_t awake = awake_workers();
  if (awake == wanted) EnsureIdleWorker(commands);
  // Wakes at most two workers at once. Each of them calls this function again, and so wakes more
  // workers if necessary.
  for (size_t i = awake; i < std::min(wanted, awake + 2); ++i) {
    EnsureIdleWorker(commands);
    if (idle_workers_.empty()) break;
    commands.to_wake.push_back(TakeIdleWorker());
  }
  is_fully_awake_ = IsFullyAwake();

  if ((best_effort_tasks_.blocked > 0 && best_effort > best_effort_tasks_.max) ||
      (tasks_.blocked > 0 && best_effort + others + 1 > tasks_.max))
    RequestAdjustment(commands);
}

void ThreadGroup::RequestAdjustment(Commands& commands) {
  if (!std::exchange(adjustment_requested_, true)) commands.schedule_adjustment = true;
}

void ThreadGroup::EnsureIdleWorker(Commands& commands) {
  if (!idle_workers_.empty() || workers_.size() >= max_workers()) return;
  if (lacks_threads_ && !workers_.empty()) return;
  const bool is_surplus = workers_.size() >= initial_max_tasks_;
  workers_.push_back(MakeRefCounted<Worker>(*this, next_worker_number_++, is_surplus));
  MakeIdle(*workers_.back());
  commands.to_start.push_back(workers_.back());
}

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

ThreadGroup::Worker* ThreadGroup::TakeIdleWorker() {
  Worker* worker = idle_workers_.back();
  idle_workers_.pop_back();
  worker->is_idle = false;
  if (!idle_workers_.empty()) idle_workers_.back()->unused_since = TimeTicks();
  return worker;
}

void ThreadGroup::Forget(Worker& worker) {
  std::erase(idle_workers_, &worker);
  std::erase(workers_, &worker);
  is_fully_awake_ = false;
}

void ThreadGroup::StartWorker(Worker& worker) {
  if (worker.Start()) return;
  {
    Commands commands(*this);
    const AutoLock hold(lock_);
    EmptyInbox();
    if (queue_.empty() || workers_.size() > 1) {
      Forget(worker);
      if (workers_.empty()) return;
      lacks_threads_ = true;
      RequestAdjustment(commands);
      // Until now, the group has counted this worker as awake. It may therefore have woken no other
      // worker for the waiting tasks. Wake one now.
      if (!queue_.empty() && !idle_workers_.empty()) commands.to_wake.push_back(TakeIdleWorker());
      return;
    }
  }
  CHECK_LOGGED(worker.Start()) << "The thread pool has no thread to run its tasks";
}

void ThreadGroup::ScheduleAdjustment() {
  service_runner_->PostDelayedTask(
      FROM_HERE, BindOnce(&ThreadGroup::AdjustMaxTasks, Unretained(this)), adjustment_period_);
}

void ThreadGroup::AdjustMaxTasks() {
  Commands commands(*this);
  const AutoLock hold(lock_);
  adjustment_requested_ = false;
  lacks_threads_ = false;
  const TimeTicks blocked_long = TimeTicks::Now() - may_block_threshold_;
  for (const auto& worker : workers_) {
    if (!worker->task || worker->task->blocked_since().is_null()) continue;
    if (worker->task->blocked_since() <= blocked_long) worker->task->SetExcused(true);
  }
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::OnBlockingStarted(Worker& worker, BlockingType type) {
  Commands commands(*this);
  const AutoLock hold(lock_);
  if (!worker.task) return;
  worker.task->SetBlockedSince(TimeTicks::Now());
  if (type == BlockingType::kWillBlock) worker.task->ExcuseFromGeneralLimit();
  // Usually, `AdjustMaxTasks` excuses a task when it has been blocked for a while. But during
  // shutdown, the service thread no longer calls that function. So excuse the task now.
  if (shutdown_started_) worker.task->SetExcused(true);
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::OnBlockingTypeUpgraded(Worker& worker) {
  Commands commands(*this);
  const AutoLock hold(lock_);
  if (!worker.task) return;
  worker.task->ExcuseFromGeneralLimit();
  EnsureEnoughWorkers(commands);
}

void ThreadGroup::OnBlockingEnded(Worker& worker) {
  const AutoLock hold(lock_);
  if (!worker.task) return;
  worker.task->SetBlockedSince(TimeTicks());
  worker.task->SetExcused(IsAbandoned(*worker.task));
}

bool ThreadGroup::IsAbandoned(const RunningTask& task) const {
  return shutdown_started_ && task.shutdown_behavior == TaskShutdownBehavior::kContinueOnShutdown;
}

void ThreadGroup::RunAllHere() {
  PooledTaskQueue queue;
  {
    const AutoLock hold(lock_);
    EmptyInbox();
    std::swap(queue, queue_);
  }
  tracker_.RunAll(std::move(queue));
}

}  // namespace base
