#ifndef BASE_SCHEDULER_THREAD_POOL_SINGLE_THREAD_WORKERS_H_
#define BASE_SCHEDULER_THREAD_POOL_SINGLE_THREAD_WORKERS_H_

#include <atomic>
#include <optional>
#include <utility>
#include <vector>

#include "base/core/lock.h"
#include "base/core/raw_ptr.h"
#include "base/scheduler/thread_pool/pooled_task_queue.h"
#include "base/scheduler/thread_pool/task_tracker.h"
#include "base/scheduler/thread_pool/worker_thread.h"

namespace base {

class WorkerThreadObserver;

// A thread that runs all tasks of its runners. While one of them blocks the others wait, since
// nobody can stand in for the thread. Any thread may call anything.
class SingleThreadWorker final : public WorkerThread {
 public:
  SingleThreadWorker(Kind kind, ThreadType type, TaskTracker& tracker);

  // Until then tasks are only queued. Ends the process when the system has no thread left: shutdown
  // could wait for the tasks for ever.
  void StartThread(WorkerThreadObserver* observer);

  bool BelongsToCurrentThread() const;

  void Push(PooledTask&& task);
  // The task of `sequence` that waits here, if any.
  PooledTask Remove(const PooledSequencedTaskRunner& sequence);

  // A thread of one runner ends with that.
  void OnRunnerGone();
  // Whether the thread has nothing left to do but to be joined.
  bool has_exited() const { return has_exited_; }

  void OnShutdownStarted();
  // As `ThreadGroup::Join`.
  void End();

  bool IsIdleForTesting();

 private:
  void OnMainEntry() override;
  void OnMainExit() override;
  PooledTask GetWork() override { return SwapTask({}); }
  PooledTask SwapTask(PooledTask&& next_of_sequence) override;

  TaskTracker& tracker_;
  // Set before the thread starts.
  raw_ptr<WorkerThreadObserver> observer_;
  std::atomic<bool> has_exited_ = false;

  Lock lock_;
  PooledTaskQueue queue_;
  bool has_ended_ = false;
  // Of the running task.
  std::optional<TaskShutdownBehavior> running_;
  // For a task that was running when shutdown started and is waited for.
  ShutdownBlocker shutdown_blocker_;
};

// All such threads of a pool. Any thread may call anything, apart from `Start` and `Join`, which
// have one caller.
class SingleThreadWorkers {
 public:
  explicit SingleThreadWorkers(TaskTracker& tracker) : tracker_(tracker) {}

  // The observer may be null.
  void Start(WorkerThreadObserver* observer);

  // The thread for a new runner. Those that share one are alike in the type of the thread and in
  // whether shutdown leaves their tasks running, so that such a task holds up no other.
  scoped_refptr<SingleThreadWorker> GetWorker(WorkerThread::Kind kind, ThreadType type,
                                              TaskShutdownBehavior behavior);

  std::vector<scoped_refptr<SingleThreadWorker>> workers();

  void Join();

 private:
  // What the runners of a shared thread have in common.
  using SharedBy = std::pair<ThreadType, bool>;
  struct Entry {
    scoped_refptr<SingleThreadWorker> worker;
    std::optional<SharedBy> shared_by;
  };

  TaskTracker& tracker_;

  Lock lock_;
  bool is_started_ = false;
  bool is_joined_ = false;
  raw_ptr<WorkerThreadObserver> observer_;
  std::vector<Entry> entries_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_SINGLE_THREAD_WORKERS_H_
