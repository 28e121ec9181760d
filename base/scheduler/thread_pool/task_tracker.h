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

// Runs the tasks of a thread pool. While the pool shuts down, decides which tasks it still accepts
// and runs. Thread-safe.
//
// What shutdown does with a task depends on the task's shutdown behaviour, and on the state of the
// task when shutdown begins:
//
//   behaviour             not posted yet   waiting          running
//   kContinueOnShutdown   is refused       is dropped       runs on, shutdown doesn't wait
//   kSkipOnShutdown       is refused       is dropped       shutdown waits for it
//   kBlockShutdown        shutdown waits   shutdown waits   shutdown waits for it
//
// Delayed tasks are refused or dropped as soon as shutdown has begun, whatever their behaviour is.
// When shutdown is complete, all tasks are refused.
class TaskTracker {
 public:
  TaskTracker();
  TaskTracker(const TaskTracker&) = delete;
  TaskTracker& operator=(const TaskTracker&) = delete;

  // Called when `task` is posted. Sets its `sequence_num`. Returns false if the pool has to refuse
  // the task.
  bool WillPostTask(PooledTask* task);
  // Called when the task is due, just before it is queued. Returns false if the pool has to refuse
  // the task.
  bool WillQueueTask(PooledTask* task);

  // Runs `task`, or destroys its callback if the task may not run any more. Returns the next task
  // of the same sequence, or an empty one if there is none.
  PooledTask RunTask(PooledTask&& task);
  // Calls `RunTask` for all tasks in `queue`, and for the tasks that follow them in their
  // sequences. Used for the tasks that are left when a worker thread has ended.
  void RunAll(PooledTaskQueue queue);

  // The number of tasks that were posted so far. It may overflow and become negative.
  int32_t posted_tasks() const { return next_sequence_num_; }

  void SetCanRunPolicy(CanRunPolicy policy) { policy_ = policy; }
  bool CanRunPriority(ThreadType priority) const;

  // Begins the shutdown: from now on, only `kBlockShutdown` tasks start. Shutdown can't complete
  // while the caller holds the returned blocker. During that time, the caller must call
  // `BlockShutdown` for each `kSkipOnShutdown` task that is already running.
  [[nodiscard]] ShutdownBlocker StartShutdown();
  // Waits until all `ShutdownBlocker`s are destroyed. Returns false if that takes longer than
  // `timeout`.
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

  // Runs the task by calling the function for its shutdown behaviour. These functions differ only
  // in their names. If shutdown hangs, the name in the stack trace shows the behaviour of the task
  // for which shutdown waits.
  void RunByShutdownBehavior(PooledTask& task);
  [[gnu::noinline]] void RunContinueOnShutdown(PooledTask& task);
  [[gnu::noinline]] void RunSkipOnShutdown(PooledTask& task);
  [[gnu::noinline]] void RunBlockShutdown(PooledTask& task);

  TaskAnnotator annotator_;
  const bool log_best_effort_tasks_;
  std::atomic<CanRunPolicy> policy_ = CanRunPolicy::kAll;
  std::atomic<uint32_t> shutdown_state_ = 0;
  WakeUpFlag shutdown_complete_;
  // This number has a cache line of its own: each post of a task changes it, while the members
  // above rarely change.
  alignas(64) std::atomic<int32_t> next_sequence_num_ = 0;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_TASK_TRACKER_H_
