/*
 * Connects a thread's message pump and its `RunLoop`s with the task source. The pump calls
 * `DoWork`, which runs a batch of tasks and returns the time of the next call. `ScheduleWork` and
 * `ScheduleDelayedDoWork` reach the pump from outside of this cycle, unless `work_deduplicator_`
 * finds that it isn't needed. `Run` sets the deadline, the quit flag and the permission to run
 * tasks for one loop, and restores the outer loop's deadline and permission afterwards. The task
 * source must be set and the thread bound before a loop runs.
 */
#include "base/scheduler/thread_controller/thread_controller_impl.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "base/core/check.h"
#include "base/core/trace_event.h"
#include "base/metrics/lock_metrics_recorder.h"

namespace base::sequence_manager {
namespace {

using Answer = WorkDeduplicator::Answer;
constexpr auto kAnyTask = SequencedTaskSource::SelectTaskOption::kDefault;

// Even if the next delayed task is due later, a pump wakes up after this time and asks for work
// again.
constexpr TimeDelta kLongestSleep = Days(1);

}  // namespace

ThreadControllerImpl::ThreadControllerImpl(const TickClock* clock, bool is_main_thread,
                                           bool records_lock_metrics)
    : clock_(clock), is_main_thread_(is_main_thread) {
  if (records_lock_metrics) LockMetricsRecorder::EnableForCurrentThread();
}

void ThreadControllerImpl::WillQueueTask(PendingTask* task) {
  task_annotator_.WillQueueTask("SequenceManager PostTask", task);
}

void ThreadControllerImpl::ScheduleWork() {
  if (work_deduplicator_.OnWorkRequested() == Answer::kNotNeeded) return;
  if (TraceCategoryEnabled("wakeup.flow") && RunsTasksInCurrentSequence()) {
    TraceInstantEvent("wakeup.flow", "ScheduleWorkToSelf");
  } else {
    TraceInstantEvent("wakeup.flow", "ScheduleWork", TraceFlowStart{&run_levels_});
  }
  pump_->ScheduleWork();
}

void ThreadControllerImpl::ScheduleDelayedDoWork(LazyNow& lazy_now, std::optional<WakeUp> wake_up) {
  if (work_deduplicator_.OnDelayedWorkRequested() == Answer::kNotNeeded) return;
  pump_->ScheduleDelayedWork(DescribeNextWork(wake_up, lazy_now));
}

void ThreadControllerImpl::BindToCurrentThread(std::unique_ptr<MessagePump> pump) {
  associated_thread_->BindToCurrentThread();
  pump_ = std::move(pump);
  RunLoop::RegisterDelegateForCurrentThread(this);
  sequence_local_storage_scope_.emplace(&sequence_local_storage_);
  InstallCurrentDefault();
  // This must come after `pump_` is set, because the answer can require a wake-up at once.
  if (work_deduplicator_.BindToCurrentThread() == Answer::kScheduleNow) pump_->ScheduleWork();
}

void ThreadControllerImpl::AllowTasksInNativeNestedLoop(bool allowed) {
  if (allowed) {
    // Usually the pump needn't be woken while a task is running, because `DoWork` looks for more
    // tasks afterwards. But here, the running task wants other tasks to run in its own native loop,
    // so the pump must be woken.
    std::ignore = work_deduplicator_.OnWorkRequested();
    pump_->ScheduleWork();
  } else {
    work_deduplicator_.OnWorkStarted();
  }
  tasks_allowed_ = allowed;
}

bool ThreadControllerImpl::ShouldQuitWhenIdle() {
  return run_levels_.depth() > 0 && RunLoop::Delegate::ShouldQuitWhenIdle();
}

void ThreadControllerImpl::SetDefaultTaskRunner(scoped_refptr<SingleThreadTaskRunner> runner) {
  {
    const AutoLock hold(default_task_runner_lock_);
    // The previous runner leaves in `runner` and is released when the function returns, after the
    // lock. `InstallCurrentDefault` takes the same lock, so it must also stay outside of this
    // block.
    std::swap(default_task_runner_, runner);
  }
  if (pump_) InstallCurrentDefault();
}

scoped_refptr<SingleThreadTaskRunner> ThreadControllerImpl::DefaultTaskRunner() {
  const AutoLock hold(default_task_runner_lock_);
  return default_task_runner_;
}

void ThreadControllerImpl::InstallCurrentDefault() {
  const scoped_refptr<SingleThreadTaskRunner> runner = DefaultTaskRunner();
  // A thread may be bound before it has a default task runner. `SetDefaultTaskRunner` then calls
  // this function again.
  if (!runner) return;
  current_default_.emplace(runner);
  if (is_main_thread_) main_thread_default_.emplace(runner);
  power_observer_.BindToCurrentThread();
}

bool ThreadControllerImpl::RunsTasksInCurrentSequence() {
  return associated_thread_->IsBoundToCurrentThread();
}

void ThreadControllerImpl::AddNestingObserver(RunLoop::NestingObserver* observer) {
  if (pump_) RunLoop::AddNestingObserverOnCurrentThread(observer);
}

void ThreadControllerImpl::RemoveNestingObserver(RunLoop::NestingObserver* observer) {
  if (pump_) RunLoop::RemoveNestingObserverOnCurrentThread(observer);
}

MessagePump::Delegate::NextWorkInfo ThreadControllerImpl::DoWork() {
  const ScopedTraceSlice slice("disabled-by-default-sequence_manager",
                               "ThreadControllerImpl::DoWork");
  work_deduplicator_.OnWorkStarted();
  if (tasks_allowed_) {
    RunTasks();
  } else {
    const ScopedTraceSlice refusal("base", "ThreadController: application tasks disallowed");
  }

  LazyNow lazy_now(clock_);
  std::optional<WakeUp> next;
  if (tasks_allowed_ && !quit_pending_) {
    // Must come before the task source is asked, so that the deduplicator can take account of
    // requests that arrive during the check.
    work_deduplicator_.WillCheckForMoreWork();
    next = task_source_->GetPendingWakeUp(&lazy_now, kAnyTask);
  }
  // `BeforeWait` checks this flag. So after `BeginNativeWorkBeforeDoWork`, the pump must call
  // `DoWork` before it waits.
  in_native_work_ = false;
  if (work_deduplicator_.DidCheckForMoreWork(next && next->is_immediate()) == Answer::kScheduleNow)
    return {};
  return DescribeNextWork(next, lazy_now);
}

void ThreadControllerImpl::RunTasks() {
  // The time at which one task ends is also taken for the start of the next task. This saves
  // reading the clock.
  std::optional<TimeTicks> recent_now;
  for (int i = 0; i < work_batch_size_; ++i) {
    LazyNow before(recent_now, clock_);
    run_levels_.OnWorkItemStarted(before);
    // Must be read before the task runs, because a nested loop in the task may add a level.
    // `OnWorkItemEnded` uses the difference to remove it.
    const int depth = run_levels_.depth();
    task_source_->OnBeginWork();
    const auto selected = task_source_->SelectNextTask(before, kAnyTask);
    // The clock isn't read here, but on first use. Nothing may use `after` before the task has
    // ended, or the end of the task would get too early a time.
    LazyNow after(clock_);
    if (selected) {
      const ScopedTraceSlice slice("disabled-by-default-devtools.timeline", "RunTask");
      // If the task runs a native loop, the pump may call `DoWork` again from inside the task.
      // With this flag cleared, such a call runs no tasks, unless the task has allowed them.
      tasks_allowed_ = false;
      RunTask(*selected);
      task_source_->DidRunTask(after);
      tasks_allowed_ = true;
    }
    run_levels_.OnWorkItemEnded(after, depth);
    if (!selected || quit_pending_) return;
    recent_now = after.value();
  }
}

void ThreadControllerImpl::RunTask(const SequencedTaskSource::SelectedTask& selected) {
  const auto details = [&](TraceEventContext& event) {
    task_annotator_.EmitTaskDetails(event, selected.task);
    if (selected.trace_logger) selected.trace_logger.Run(event, selected.task);
    task_source_->MaybeEmitTaskDetails(event, selected);
  };
  // The objects below are destroyed in reverse order: the trace slice ends first, then the thread
  // type is restored, and the long task tracker ends last.
  const LongTaskTracker long_task_tracker(clock_, selected.task);
  const ScopedSetTaskThreadType thread_type(selected.thread_type);
  const ScopedTraceSlice slice("toplevel", "ThreadControllerImpl::RunTask", details);
  task_annotator_.RunTask(selected.task);
}

// Picks the earliest of the wake-up, the loop's deadline and one day from now. If it is 10 s now,
// a wake-up at 40 s and a deadline at 25 s give 25 s. A wake-up in three days gives a call in one
// day, which then computes the time anew. With neither a wake-up nor a deadline, the result is
// `TimeTicks::Max()`.
MessagePump::Delegate::NextWorkInfo ThreadControllerImpl::DescribeNextWork(
    std::optional<WakeUp> wake_up, LazyNow& lazy_now) {
  TimeTicks run_time = TimeTicks::Max();
  if (wake_up) {
    run_time = pump_->AdjustDelayedRunTime(wake_up->earliest_time(), wake_up->time,
                                           wake_up->latest_time());
  }
  // Once the deadline has passed, the loop ends as soon as there is no work. So there is no need to
  // wake up for the deadline any more.
  if (run_time > quit_deadline_)
    run_time = lazy_now.Now() < quit_deadline_ ? quit_deadline_ : TimeTicks::Max();
  if (run_time.is_max()) return {.delayed_run_time = TimeTicks::Max()};

  // Without a wake-up, or with a precise one, the pump gets no leeway.
  const bool flexible = wake_up && wake_up->delay_policy != DelayPolicy::kPrecise;
  return {.delayed_run_time = std::min(run_time, lazy_now.Now() + kLongestSleep),
          .leeway = flexible ? wake_up->leeway : TimeDelta(),
          .recent_now = lazy_now.Now()};
}

void ThreadControllerImpl::DoIdleWork() {
  const ScopedTraceSlice slice("sequence_manager", "SequenceManager::DoIdleWork");
  if (LockMetricsRecorder* const lock_metrics = LockMetricsRecorder::ForCurrentThread())
    lock_metrics->Flush();
  // The task source has more to do, so the loop must neither quit nor count as idle yet.
  if (task_source_->OnIdle()) {
    pump_->ScheduleWork();
    return;
  }
  LazyNow lazy_now(clock_);
  // The timeout of `Run` takes effect here, so a loop that always has work continues past its
  // deadline.
  const bool time_is_up = !quit_deadline_.is_max() && lazy_now.Now() >= quit_deadline_;
  if (time_is_up || ShouldQuitWhenIdle()) Quit();
  run_levels_.OnIdle(lazy_now);
}

void ThreadControllerImpl::BeforeWait() {
  CHECK(!in_native_work_);
  LazyNow lazy_now(clock_);
  run_levels_.OnIdle(lazy_now);
}

void ThreadControllerImpl::OnBeginWorkItem() {
  LazyNow lazy_now(clock_);
  run_levels_.OnWorkItemStarted(lazy_now);
  task_source_->OnBeginWork();
}

void ThreadControllerImpl::OnEndWorkItem(int run_level_depth) {
  LazyNow lazy_now(clock_);
  run_levels_.OnWorkItemEnded(lazy_now, run_level_depth);
}

void ThreadControllerImpl::Run(bool application_tasks_allowed, TimeDelta timeout) {
  task_source_->SetRunTaskSynchronouslyAllowed(true);
  LazyNow start(clock_);
  // The sum saturates, so an infinite timeout gives `TimeTicks::Max()`, which stands for no
  // deadline.
  const TimeTicks outer_deadline = std::exchange(quit_deadline_, start.Now() + timeout);
  const bool outer_tasks_allowed = tasks_allowed_;
  // Otherwise the flag stays as it is: true in an outermost loop, but false in a loop that a task
  // runs, which then only handles native work.
  if (application_tasks_allowed) tasks_allowed_ = true;
  quit_pending_ = false;
  // Adds the level that `ShouldQuitWhenIdle` needs, so this must come before the pump runs.
  run_levels_.OnRunLoopStarted(start);

  pump_->Run(this);

  LazyNow end(clock_);
  run_levels_.OnRunLoopEnded(end);
  // If the outer loop was told to quit as well, `RunLoop` calls `Quit` again for it.
  quit_pending_ = false;
  tasks_allowed_ = outer_tasks_allowed;
  quit_deadline_ = outer_deadline;
  // The caller of this `Run` continues now, and may use objects of this thread's sequence. So other
  // threads must not run tasks of this sequence at the same time.
  if (run_levels_.depth() == 0)
    task_source_->SetRunTaskSynchronouslyAllowed(false);
  else
    task_source_->OnBeginWork();
}

void ThreadControllerImpl::Quit() {
  // `RunTasks` ends its batch after the current task when it sees this flag, and `DoWork` doesn't
  // look for more tasks.
  quit_pending_ = true;
  pump_->Quit();
}

}  // namespace base::sequence_manager
