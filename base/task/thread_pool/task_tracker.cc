/*
 * Keeps shutdown and running tasks in step through one atomic number, whose lowest bit says that
 * shutdown has started and whose rest counts blockers. A post passes `WillPostTask`, then
 * `WillPostTaskNow` when due, then `RegisterSequence` if its sequence isn't scheduled yet; a
 * worker later hands the registration to `RunNextTask`. Blockers come from registrations of
 * sequences that block shutdown, and from single runs of tasks that are skipped on shutdown.
 */
#include "base/task/thread_pool/task_tracker.h"

#include "base/core/trace_event.h"
#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/task/scoped_fizzle_block_shutdown_tasks.h"
#include "base/task/thread_pool/scoped_task_environment.h"

namespace base {
namespace {

bool HasSwitch(const char* name) {
  const CommandLine* command_line = CommandLine::ForCurrentProcess();
  return command_line && command_line->HasSwitch(name);
}

}  // namespace

// Gives back the blocker that `RegisterSequence` took. A moved-from object has no sequence, so
// each blocker is given back once.
RegisteredSequence::~RegisteredSequence() {
  if (sequence_ && sequence_->traits().shutdown_behavior() == TaskShutdownBehavior::kBlockShutdown)
    tracker_->StopBlockingShutdown();
}

TaskTracker::TaskTracker() : log_best_effort_tasks_(HasSwitch("log-best-effort-tasks")) {}

bool TaskTracker::WillPostTask(PendingTask* task, TaskShutdownBehavior behavior) {
  task->sequence_num = next_sequence_num_.fetch_add(1, std::memory_order_relaxed);
  if (HasShutdownStarted() &&
      (behavior != TaskShutdownBehavior::kBlockShutdown || !task->delayed_run_time.is_null() ||
       ScopedFizzleBlockShutdownTasks::IsActive()))
    return false;
  annotator_.WillQueueTask("ThreadPool_PostTask", task);
  return true;
}

bool TaskTracker::WillPostTaskNow(const PendingTask& task, ThreadType priority) const {
  // Shutdown may have started while the task waited for its time.
  if (!task.delayed_run_time.is_null() && HasShutdownStarted()) return false;
  LOG_IF(INFO, log_best_effort_tasks_ && priority == ThreadType::kBackground)
      << task.posted_from.ToString();
  return true;
}

// A sequence that blocks shutdown can still get in after the start, as long as another blocker
// keeps shutdown from being complete.
RegisteredSequence TaskTracker::RegisterSequence(scoped_refptr<Sequence> sequence) {
  const bool accepted =
      sequence->traits().shutdown_behavior() == TaskShutdownBehavior::kBlockShutdown
          ? TryToBlockShutdown(/*before_start=*/false)
          : !HasShutdownStarted();
  return accepted ? RegisteredSequence(std::move(sequence), this) : RegisteredSequence();
}

RegisteredSequence TaskTracker::RunNextTask(RegisteredSequence sequence) {
  const TaskShutdownBehavior behavior = sequence->traits().shutdown_behavior();
  if (MayRunTasks(behavior)) {
    RunTask(sequence->TakeTask(), *sequence);
    // Matches the blocker that `MayRunTasks` took for this one run.
    if (behavior == TaskShutdownBehavior::kSkipOnShutdown) StopBlockingShutdown();
  } else {
    // The callbacks are destroyed inside the environment of their sequence, as if they had run.
    const ScopedTaskEnvironment environment(*sequence);
    sequence->Clear();
  }
  // Returning null lets the registration go, and its blocker with it.
  return sequence->DidProcessTask() ? std::move(sequence) : RegisteredSequence();
}

void TaskTracker::RunTask(PendingTask task, Sequence& sequence) {
  // Outlives the `Reset` below, so that a dropped callback goes inside it too. The parameter
  // itself is destroyed only after this.
  const ScopedTaskEnvironment environment(sequence);
  const ScopedTraceSlice trace_slice("toplevel", "ThreadPool_RunTask", "posted_from",
                                     task.posted_from);
  // A delayed task that became due too late.
  if (!task.delayed_run_time.is_null() && HasShutdownStarted()) return task.task.Reset();
  annotator_.RunTask(task);
}

bool TaskTracker::CanRunPriority(ThreadType priority) const {
  const CanRunPolicy policy = policy_.load(std::memory_order_relaxed);
  return policy == CanRunPolicy::kAll ||
         (policy == CanRunPolicy::kAllButBestEffort && priority > ThreadType::kBackground);
}

// Leaves the count as it is: three blockers take the state from 6 to 7. Without blockers it goes
// from 0 to 1, which is complete at once.
void TaskTracker::StartShutdown() { shutdown_state_ |= kShutdownStarted; }

void TaskTracker::CompleteShutdown() {
  CHECK(HasShutdownStarted());
  while (const uint32_t state = shutdown_state_) {
    if (state == kShutdownComplete) return;
    // Returns at once if the state has changed since it was read, so the last release can't be
    // missed.
    shutdown_state_.wait(state);
  }
}

bool TaskTracker::MayRunTasks(TaskShutdownBehavior behavior) {
  switch (behavior) {
    case TaskShutdownBehavior::kContinueOnShutdown:
      return !HasShutdownStarted();
    case TaskShutdownBehavior::kSkipOnShutdown:
      return TryToBlockShutdown(/*before_start=*/true);
    case TaskShutdownBehavior::kBlockShutdown:
      // The registration holds a blocker already.
      return true;
  }
  NOTREACHED();
}

// Check and increment are one atomic step, so no blocker can slip in once the state is 1. From 3,
// a call with `before_start` fails, while one without it leads to 5. A failed exchange reloads
// `state` for the next round.
bool TaskTracker::TryToBlockShutdown(bool before_start) {
  uint32_t state = shutdown_state_;
  do {
    if (state == kShutdownComplete || (before_start && (state & kShutdownStarted))) return false;
  } while (!shutdown_state_.compare_exchange_weak(state, state + kOneBlocker));
  return true;
}

void TaskTracker::StopBlockingShutdown() {
  // The old value 3 means that this was the last blocker after the start. Going from 2 to 0 wakes
  // nobody, as shutdown hasn't started.
  if (shutdown_state_.fetch_sub(kOneBlocker) == kShutdownComplete + kOneBlocker)
    shutdown_state_.notify_all();
}

}  // namespace base
