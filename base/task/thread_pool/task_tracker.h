#ifndef BASE_TASK_THREAD_POOL_TASK_TRACKER_H_
#define BASE_TASK_THREAD_POOL_TASK_TRACKER_H_

#include <stdint.h>

#include <atomic>
#include <utility>

#include "base/task/task_annotator.h"
#include "base/task/thread_pool/sequence.h"

namespace base {

class TaskTracker;

// The admission of a task source to the pool. If the source blocks shutdown, it does so until this
// goes. Null when the tracker refused it.
class RegisteredSequence {
 public:
  RegisteredSequence() = default;
  RegisteredSequence(RegisteredSequence&&) = default;
  RegisteredSequence& operator=(RegisteredSequence&& other) {
    RegisteredSequence previous(std::move(*this));
    sequence_ = std::move(other.sequence_);
    tracker_ = other.tracker_;
    return *this;
  }
  ~RegisteredSequence();

  explicit operator bool() const { return static_cast<bool>(sequence_); }
  Sequence* operator->() const { return sequence_.get(); }
  Sequence& operator*() const { return *sequence_; }

 private:
  friend class TaskTracker;
  RegisteredSequence(scoped_refptr<Sequence> sequence, TaskTracker* tracker)
      : sequence_(std::move(sequence)), tracker_(tracker) {}

  scoped_refptr<Sequence> sequence_;
  raw_ptr<TaskTracker> tracker_;
};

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

  // Comes first for every post. False refuses the task.
  bool WillPostTask(PendingTask* task, TaskShutdownBehavior behavior);
  // Comes when the task is due.
  bool WillPostTaskNow(const PendingTask& task, ThreadType priority) const;
  // Comes when `sequence` is about to be queued.
  RegisteredSequence RegisterSequence(scoped_refptr<Sequence> sequence);

  // Runs the next task of `sequence`, or drops all of them if they may not run any more. Returns
  // the source if it has more tasks.
  RegisteredSequence RunNextTask(RegisteredSequence sequence);

  void SetCanRunPolicy(CanRunPolicy policy) { policy_ = policy; }
  bool CanRunPriority(ThreadType priority) const;

  void StartShutdown();
  // Waits until nothing blocks shutdown any more.
  void CompleteShutdown();
  bool HasShutdownStarted() const { return shutdown_state_ & kShutdownStarted; }
  bool IsShutdownComplete() const { return shutdown_state_ == kShutdownComplete; }

 private:
  friend class RegisteredSequence;

  // The rest of the state counts what blocks shutdown.
  static constexpr uint32_t kShutdownStarted = 1;
  static constexpr uint32_t kShutdownComplete = kShutdownStarted;
  static constexpr uint32_t kOneBlocker = 2;

  // Whether tasks that are taken from a source now may run. Ones that are skipped on shutdown block
  // it from here until `StopBlockingShutdown`.
  bool MayRunTasks(TaskShutdownBehavior behavior);

  // Fails when shutdown is complete, or has started if `before_start` is asked for.
  bool TryToBlockShutdown(bool before_start);
  void StopBlockingShutdown();

  void RunTask(PendingTask task, Sequence& sequence);

  TaskAnnotator annotator_;
  const bool log_best_effort_tasks_;
  std::atomic<CanRunPolicy> policy_ = CanRunPolicy::kAll;
  std::atomic<int32_t> next_sequence_num_ = 0;
  std::atomic<uint32_t> shutdown_state_ = 0;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_TASK_TRACKER_H_
