/*
 * Decides whether a task may still run, and runs it or drops its callback. A task passes
 * `WillPostTask`, `WillQueueTask` and `RunTask` in this order, and each checks the shutdown state
 * anew, because shutdown can begin between them. The started bit and the number of blockers share
 * one atomic value, so both change in a single step. When the last blocker goes after the start,
 * `CompleteShutdown` wakes up.
 */
#include "base/scheduler/thread_pool/task_tracker.h"

#include "base/core/trace_event.h"
#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/scheduler/thread_pool/keep_frame.h"
#include "base/scheduler/thread_pool/pooled_sequenced_task_runner.h"
#include "base/scheduler/thread_pool/pooled_task_queue.h"
#include "base/scheduler/thread_pool/scoped_task_environment.h"

namespace base {
namespace {

bool HasSwitch(const char* name) {
  const CommandLine* command_line = CommandLine::ForCurrentProcess();
  return command_line && command_line->HasSwitch(name);
}

}  // namespace

void StopBlockingShutdown::operator()(TaskTracker* tracker) const {
  std::atomic<uint32_t>& state = tracker->shutdown_state_;
  // `fetch_sub` returns the old value. If shutdown has started and one blocker is left, that is 1
  // + 2 = 3, and the state becomes 1, which means complete. Before shutdown, the last blocker
  // takes the state from 2 to 0 and raises nothing.
  if (state.fetch_sub(TaskTracker::kOneBlocker) ==
      TaskTracker::kShutdownComplete + TaskTracker::kOneBlocker)
    tracker->shutdown_complete_.Raise();
}

TaskTracker::TaskTracker() : log_best_effort_tasks_(HasSwitch("log-best-effort-tasks")) {}

bool TaskTracker::WillPostTask(PooledTask* task) {
  task->sequence_num = next_sequence_num_.fetch_add(1, std::memory_order_relaxed);
  // `ScopedTaskEnvironment` activates the fizzle scope for `kContinueOnShutdown` tasks. Once
  // shutdown has begun, even the `kBlockShutdown` tasks that they post are refused.
  if (HasShutdownStarted() && (!MayRun(*task) || ScopedFizzleBlockShutdownTasks::IsActive()))
    return false;
  annotator_.WillQueueTask(task->starts_job ? "ThreadPool_PostJob" : "ThreadPool_PostTask", task);
  return true;
}

bool TaskTracker::WillQueueTask(PooledTask* task) {
  if (!MayRun(*task)) return false;
  if (task->traits.shutdown_behavior() == TaskShutdownBehavior::kBlockShutdown) {
    task->shutdown_blocker = BlockShutdown();
    // `MayRun` still accepts such a task when shutdown is complete, so the null blocker is what
    // refuses it.
    if (!task->shutdown_blocker) return false;
  }
  LOG_IF(INFO, log_best_effort_tasks_ && task->priority == ThreadType::kBackground)
      << task->posted_from.ToString();
  return true;
}

PooledTask TaskTracker::RunTask(PooledTask&& task) {
  {
    const ScopedTaskEnvironment environment(task);
    const ScopedTraceSlice trace_slice(
        "toplevel", "ThreadPool_RunTask",
        [&](TraceEventContext& event) { annotator_.EmitTaskDetails(event, task); });
    if (MayRun(task)) {
      RunByShutdownBehavior(task);
    } else {
      // Destroys the callback inside the environment, so that the destructors of its arguments see
      // the sequence and local storage of the task.
      task.task.Reset();
    }
  }
  return task.sequence ? task.sequence->NextTask() : PooledTask();
}

void TaskTracker::RunAll(PooledTaskQueue queue) {
  while (!queue.empty()) {
    PooledTask task = queue.Pop();
    while (task) task = RunTask(std::move(task));
  }
}

void TaskTracker::RunByShutdownBehavior(PooledTask& task) {
  switch (task.traits.shutdown_behavior()) {
    case TaskShutdownBehavior::kContinueOnShutdown:
      return RunContinueOnShutdown(task);
    case TaskShutdownBehavior::kSkipOnShutdown:
      return RunSkipOnShutdown(task);
    case TaskShutdownBehavior::kBlockShutdown:
      return RunBlockShutdown(task);
  }
  NOTREACHED();
}

void TaskTracker::RunContinueOnShutdown(PooledTask& task) {
  annotator_.RunTask(task);
  KeepFrame(666);
}

void TaskTracker::RunSkipOnShutdown(PooledTask& task) {
  annotator_.RunTask(task);
  KeepFrame(674);
}

void TaskTracker::RunBlockShutdown(PooledTask& task) {
  annotator_.RunTask(task);
  KeepFrame(682);
}

bool TaskTracker::CanRunPriority(ThreadType priority) const {
  const CanRunPolicy policy = policy_.load(std::memory_order_relaxed);
  return policy == CanRunPolicy::kAll ||
         (policy == CanRunPolicy::kAllButBestEffort && priority > ThreadType::kBackground);
}

ShutdownBlocker TaskTracker::StartShutdown() {
  // Adds the bit and the caller's blocker in one step, for instance from 4 to 7 with two blockers.
  // If the bit came first, a state of 0 would briefly become 1 and look complete. A second call
  // would carry the bit into the count, so this may be called only once.
  shutdown_state_ += kShutdownStarted + kOneBlocker;
  return ShutdownBlocker(this);
}

bool TaskTracker::CompleteShutdown(TimeDelta timeout) {
  CHECK(HasShutdownStarted());
  return shutdown_complete_.TimedWait(timeout);
}

ShutdownBlocker TaskTracker::BlockShutdown() {
  uint32_t state = shutdown_state_;
  do {
    // A failed exchange reloads `state`, so this check sees each new value. A plain increment
    // could add a blocker after completion.
    if (state == kShutdownComplete) return nullptr;
  } while (!shutdown_state_.compare_exchange_weak(state, state + kOneBlocker));
  return ShutdownBlocker(this);
}

bool TaskTracker::MayRun(const PooledTask& task) const {
  return !HasShutdownStarted() ||
         (task.traits.shutdown_behavior() == TaskShutdownBehavior::kBlockShutdown &&
          task.delayed_run_time.is_null());
}

}  // namespace base
