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

// A thread that runs all tasks of one or more single-thread task runners. While one of these tasks
// is blocked, the others have to wait, since they may not run on another thread. Thread-safe.
class SingleThreadWorker final : public WorkerThread {
 public:
  SingleThreadWorker(Kind kind, ThreadType type, TaskTracker& tracker);

  // Starts to run tasks. Those that were pushed before have only been queued. If the kernel can't
  // start another thread, this ends the process, since shutdown could wait for the tasks for ever.
  void StartThread(WorkerThreadObserver* observer);

  bool BelongsToCurrentThread() const;

  void Push(PooledTask&& task);
  // Removes the waiting task of `sequence` from the queue and returns it. Returns no task if none
  // of this sequence waits here.
  PooledTask Remove(const PooledSequencedTaskRunner& sequence);

  // Called when a task runner of this thread is destroyed. Ends a dedicated thread.
  void OnRunnerGone();
  // Whether the thread has done everything, so that joining it takes no time.
  bool has_exited() const { return has_exited_; }

  void OnShutdownStarted();
  // Waits until the running task is done, and ends the thread. Then runs or drops the tasks that
  // are left in the queue, on the calling thread. A task that is pushed later runs or is dropped on
  // the thread that pushes it.
  void End();

  bool IsIdleForTesting();

 private:
  void OnMainEntry() override;
  void OnMainExit() override;
  PooledTask GetWork() override { return SwapTask({}); }
  PooledTask SwapTask(PooledTask&& next_of_sequence) override;

  TaskTracker& tracker_;
  // Set before the thread starts. May be null.
  raw_ptr<WorkerThreadObserver> observer_;
  std::atomic<bool> has_exited_ = false;

  Lock lock_;
  PooledTaskQueue queue_;
  bool has_ended_ = false;
  // The shutdown behaviour of the running task, if one runs.
  std::optional<TaskShutdownBehavior> running_;
  // Set if the running task was already running when shutdown started, and shutdown waits for it.
  ShutdownBlocker shutdown_blocker_;
};

// All `SingleThreadWorker`s of a pool. Thread-safe, apart from `Start` and `Join`, which only the
// pool's owner may call.
class SingleThreadWorkers {
 public:
  explicit SingleThreadWorkers(TaskTracker& tracker) : tracker_(tracker) {}

  // `observer` may be null.
  void Start(WorkerThreadObserver* observer);

  // Returns the thread for a new task runner. Runners share a thread only if they need the same
  // type of thread, and if shutdown waits either for the tasks of all of them or for none.
  // Otherwise a task that shutdown doesn't wait for could hold up one that it waits for.
  scoped_refptr<SingleThreadWorker> GetWorker(WorkerThread::Kind kind, ThreadType type,
                                              TaskShutdownBehavior behavior);

  std::vector<scoped_refptr<SingleThreadWorker>> workers();

  void Join();

 private:
  // What all runners of a shared thread have in common: the type of the thread, and whether the
  // tasks are `kContinueOnShutdown`.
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
