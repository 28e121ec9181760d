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

  // Starts the thread. The thread also runs the tasks that were pushed before this call. If the
  // kernel can't start another thread, ends the process. Otherwise, shutdown could wait for the
  // tasks for ever.
  void StartThread(WorkerThreadObserver* observer);

  bool BelongsToCurrentThread() const;

  void Push(PooledTask&& task);
  // Removes the waiting task of `sequence` from the queue and returns it. Returns an empty task if
  // the queue has no task of this sequence.
  PooledTask Remove(const PooledSequencedTaskRunner& sequence);

  // Called when a task runner of this thread is destroyed. If the thread runs only the tasks of
  // this task runner, the thread ends.
  void OnRunnerGone();
  // Whether the thread has ended or is just about to end, so that joining it takes no time.
  bool has_exited() const { return has_exited_; }

  void OnShutdownStarted();
  // Ends the thread when the running task is done. Then the calling thread runs or destroys the
  // tasks that are left in the queue. If a thread pushes a task after that, `Push` runs or destroys
  // the task at once on that thread.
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
  // The shutdown behaviour of the running task, or std::nullopt if no task is running.
  std::optional<TaskShutdownBehavior> running_;
  // Set if shutdown waits for the running task, because the task was already running when shutdown
  // started.
  ShutdownBlocker shutdown_blocker_;
};

// All `SingleThreadWorker`s of a pool. Only the pool's owner may call `Start` and `Join`. The other
// functions are thread-safe.
class SingleThreadWorkers {
 public:
  explicit SingleThreadWorkers(TaskTracker& tracker) : tracker_(tracker) {}

  // `observer` may be null.
  void Start(WorkerThreadObserver* observer);

  // Returns the thread for a new task runner. Task runners share a thread only if they need the
  // same type of thread, and if shutdown waits either for the tasks of all of them or for none.
  // Otherwise, a task for which shutdown doesn't wait could delay a task for which it does.
  scoped_refptr<SingleThreadWorker> GetWorker(WorkerThread::Kind kind, ThreadType type,
                                              TaskShutdownBehavior behavior);

  std::vector<scoped_refptr<SingleThreadWorker>> workers();

  void Join();

 private:
  // The task runners that share a thread have these values in common: the type of the thread, and
  // whether the tasks are `kContinueOnShutdown`.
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
