#ifndef BASE_SCHEDULER_THREAD_POOL_TASK_TRACKER_H_
#define BASE_SCHEDULER_THREAD_POOL_TASK_TRACKER_H_

#include <stdint.h>

#include <atomic>

#include "base/scheduler/thread_pool/pooled_task.h"
#include "base/synchronization/wake_up_flag.h"
#include "base/task/task_annotator.h"

namespace base {

class PooledTaskQueue;

enum class CanRunPolicy {
  kAll = 0,
  kAllButBestEffort = 1,
  kNone = 2,
};

// Decides, while the pool shuts down, which tasks it still accepts and runs. Also runs the tasks.
// Thread-safe.
//
// What shutdown does with a task depends on the task's shutdown behaviour, and on how far the task
// is when shutdown begins:
//
//   behaviour             not posted yet   waiting          running
//   kContinueOnShutdown   is refused       is dropped       runs on, shutdown doesn't wait
//   kSkipOnShutdown       is refused       is dropped       shutdown waits for it
//   kBlockShutdown        shutdown waits   shutdown waits   shutdown waits for it
//
// Once shutdown has begun, delayed tasks are refused whatever their behaviour, and dropped if they
// already wait in a queue. Once shutdown is complete, all tasks are refused.
class TaskTracker {
 public:
  TaskTracker();
  TaskTracker(const TaskTracker&) = delete;
  TaskTracker& operator=(const TaskTracker&) = delete;

  // Numbers a task that is being posted. Returns false if the pool has to refuse the task.
  bool WillPostTask(PooledTask* task);
  // Called when the task is due, just before it is queued. Returns false if the pool has to refuse
  // the task.
  bool WillQueueTask(PooledTask* task);

  // Runs `task`, or destroys its callback if the task may not run any more. Returns the next task
  // of the same sequence, or no task.
  PooledTask RunTask(PooledTask&& task);
  // Calls `RunTask` for all tasks in `queue` and for the tasks that follow them in their sequences.
  // Used in place of a worker thread that has ended.
  void RunAll(PooledTaskQueue queue);

  // The number of tasks that were posted so far. Wraps around.
  int32_t posted_tasks() const { return next_sequence_num_; }

  void SetCanRunPolicy(CanRunPolicy policy) { policy_ = policy; }
  bool CanRunPriority(ThreadType priority) const;

  // Begins the shutdown: from now on only `kBlockShutdown` tasks start. The returned blocker keeps
  // shutdown from completing while the caller gives a blocker to each `kSkipOnShutdown` task that
  // is running.
  [[nodiscard]] ShutdownBlocker StartShutdown();
  // Waits until no `ShutdownBlocker` is left. Returns false if that takes longer than `timeout`.
  bool CompleteShutdown(TimeDelta timeout);
  bool HasShutdownStarted() const {
    return shutdown_state_.load(std::memory_order_acquire) & kShutdownStarted;
  }
  bool IsShutdownComplete() const {
    return shutdown_state_.load(std::memory_order_acquire) == kShutdownComplete;
  }
  // Returns a blocker that keeps shutdown from completing, or null if shutdown is already complete.
  ShutdownBlocker BlockShutdown();

 private:
  friend struct StopBlockingShutdown;

  // The lowest bit of `shutdown_state_` says whether shutdown has started. The other bits count the
  // `ShutdownBlocker`s.
  static constexpr uint32_t kShutdownStarted = 1;
  static constexpr uint32_t kShutdownComplete = kShutdownStarted;
  static constexpr uint32_t kOneBlocker = 2;

  bool MayRun(const PooledTask& task) const;

  // Runs the task through the function for its shutdown behaviour. The functions differ only in
  // their names: so the stack trace of a shutdown that hangs shows which kind of task shutdown
  // waits for.
  void RunByShutdownBehavior(PooledTask& task);
  [[gnu::noinline]] void RunContinueOnShutdown(PooledTask& task);
  [[gnu::noinline]] void RunSkipOnShutdown(PooledTask& task);
  [[gnu::noinline]] void RunBlockShutdown(PooledTask& task);

  TaskAnnotator annotator_;
  const bool log_best_effort_tasks_;
  std::atomic<CanRunPolicy> policy_ = CanRunPolicy::kAll;
  std::atomic<uint32_t> shutdown_state_ = 0;
  WakeUpFlag shutdown_complete_;
  // Has a cache line of its own, since every post changes it, while the members above change
  // rarely.
  alignas(64) std::atomic<int32_t> next_sequence_num_ = 0;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_TASK_TRACKER_H_
