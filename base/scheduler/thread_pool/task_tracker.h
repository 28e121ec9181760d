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

// Decides which tasks the pool still takes and runs while it shuts down, and runs them. Any thread
// may call anything.
//
//   behaviour             posted later        waiting     running
//   kContinueOnShutdown   refused             dropped     runs on
//   kSkipOnShutdown       refused             dropped     waited for
//   kBlockShutdown        runs, waited for    the same    the same
//
// Delayed tasks are refused as well, whatever their behaviour, and dropped when they were due
// already. Once shutdown is complete everything is refused.
class TaskTracker {
 public:
  TaskTracker();
  TaskTracker(const TaskTracker&) = delete;
  TaskTracker& operator=(const TaskTracker&) = delete;

  // Comes first for every post, and again when the task is due. False refuses the task.
  bool WillPostTask(PooledTask* task);
  bool WillQueueTask(PooledTask* task);

  // Runs the task, or drops it if it may not run any more, and returns the next one of its
  // sequence.
  PooledTask RunTask(PooledTask&& task);
  // Does so with all tasks of a queue and of their sequences, in the place of a thread that has
  // ended.
  void RunAll(PooledTaskQueue queue);

  // How many tasks were posted so far. Wraps around.
  int32_t posted_tasks() const { return next_sequence_num_; }

  void SetCanRunPolicy(CanRunPolicy policy) { policy_ = policy; }
  bool CanRunPriority(ThreadType priority) const;

  // From now on only tasks that block shutdown run. The result goes when those running tasks that
  // shutdown waits for have blockers.
  [[nodiscard]] ShutdownBlocker StartShutdown();
  // Waits until nothing blocks shutdown any more. False when that takes longer than `timeout`.
  bool CompleteShutdown(TimeDelta timeout);
  bool HasShutdownStarted() const {
    return shutdown_state_.load(std::memory_order_acquire) & kShutdownStarted;
  }
  bool IsShutdownComplete() const {
    return shutdown_state_.load(std::memory_order_acquire) == kShutdownComplete;
  }
  // Null once shutdown is complete.
  ShutdownBlocker BlockShutdown();

 private:
  friend struct StopBlockingShutdown;

  // The rest of the state counts what blocks shutdown.
  static constexpr uint32_t kShutdownStarted = 1;
  static constexpr uint32_t kShutdownComplete = kShutdownStarted;
  static constexpr uint32_t kOneBlocker = 2;

  bool MayRun(const PooledTask& task) const;

  // One for each behaviour, so that the stack trace of a shutdown that hangs tells which task it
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
  // Apart from the others, which change rarely.
  alignas(64) std::atomic<int32_t> next_sequence_num_ = 0;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_TASK_TRACKER_H_
