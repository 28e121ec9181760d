#ifndef BASE_SCHEDULER_THREAD_POOL_THREAD_GROUP_H_
#define BASE_SCHEDULER_THREAD_POOL_THREAD_GROUP_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/core/lock.h"
#include "base/core/scoped_blocking_call.h"
#include "base/scheduler/thread_pool/pooled_task_queue.h"
#include "base/scheduler/thread_pool/running_task.h"
#include "base/scheduler/thread_pool/task_tracker.h"
#include "base/task/single_thread_task_runner.h"

namespace base {

class TaskRouter;
class ThreadGroupProfiler;
class WorkerThreadObserver;

// A thread group: threads of one `ThreadType` that run the tasks of one queue. The group starts
// threads when it needs them, and keeps an idle one ready for the next task.
//
// While a task is blocked, another one may run in its place: at once if the blocking call is marked
// `BlockingType::kWillBlock`, and after a while if it is marked `kMayBlock`. For this the group
// starts surplus threads, which end when they have been idle for long.
//
// If the kernel can't start another thread, the group uses those that it has and tries again later.
// If it has tasks but no thread at all, it ends the process, since shutdown could wait for the
// tasks for ever.
//
// Thread-safe, apart from `Start` and `Join`, which only the pool's owner may call.
class ThreadGroup {
 public:
  struct Settings {
    size_t max_tasks;
    size_t max_best_effort_tasks;
    // The time after which an idle surplus thread ends.
    TimeDelta reclaim_time;
    // The task runner to which the group posts its calls of `AdjustMaxTasks`. It runs tasks until
    // the pool shuts down.
    scoped_refptr<SingleThreadTaskRunner> service_runner;
    // May be null.
    WorkerThreadObserver* observer;
    // How long a `kMayBlock` call must last before another task may run in place of the blocked
    // one. By default, this depends on the type of the threads.
    std::optional<TimeDelta> may_block_threshold = {};
  };

  // `label` becomes a part of the thread names, for example "Foreground". `histogram_label` becomes
  // a part of the histogram names, for example "updater.Foreground".
  ThreadGroup(std::string_view label, std::string_view histogram_label, ThreadType type,
              TaskTracker& tracker, TaskRouter& router);
  ThreadGroup(const ThreadGroup&) = delete;
  ThreadGroup& operator=(const ThreadGroup&) = delete;
  ~ThreadGroup();

  // Starts to run tasks. Tasks may be pushed earlier, but only wait in the queue until this call.
  void Start(const Settings& settings);

  ThreadType type() const { return type_; }
  // The `max_tasks` that was passed to `Start`, or the highest number of threads that a group can
  // have, whichever is less.
  size_t initial_max_tasks() const { return initial_max_tasks_; }
  // Changes the number of tasks that may run at once, up to `initial_max_tasks`. Running tasks
  // aren't interrupted. A blocked task doesn't count if another task may run in its place.
  void SetMaxTasks(size_t max_tasks);

  void Push(PooledTask&& task);
  // Removes the waiting task of `sequence` from the queue and returns it. Returns an empty task if
  // the queue has no task of this sequence.
  PooledTask Remove(const PooledSequencedTaskRunner& sequence);

  // Returns whether the calling thread should stop working on a job with this `priority`, on which
  // `worker_count` threads work. That is the case
  // - if the thread belongs to another group,
  // - if a fence holds back tasks of this priority, or
  // - if all threads are busy, and the next waiting task is more important or belongs to a job with
  //   far fewer threads. Only one thread is told to stop for each waiting task.
  bool ShouldYield(ThreadType priority, size_t worker_count);

  void OnCanRunPolicyChanged();
  void OnShutdownStarted();
  // Allows other tasks to run in place of tasks that have been blocked for long. Also tries again
  // to start threads if the kernel has refused to start one. The group schedules these calls itself
  // until shutdown begins.
  void AdjustMaxTasks();

  // Ends the threads when the running tasks are done. Then the calling thread runs or destroys the
  // tasks that are left in the queue. If a thread pushes a task after that, `Push` runs or destroys
  // the task at once on that thread.
  void Join();

  // Returns true if no task is running or waiting.
  bool IsIdleForTesting();

 private:
  class Worker;
  class Commands;

  // A worker calls `GetWork` when it wakes up, and `SwapTask` after each task. It calls the
  // `OnBlocking...` functions when its task begins or ends a blocking call.
  PooledTask GetWork(Worker& worker);
  PooledTask SwapTask(PooledTask&& next_of_sequence, Worker& worker);
  void OnBlockingStarted(Worker& worker, BlockingType type);
  void OnBlockingTypeUpgraded(Worker& worker);
  void OnBlockingEnded(Worker& worker);

  // The caller of the following functions must hold `lock_`.
  PooledTask TakeWork(Worker& worker, Commands& commands);
  bool HasWork();
  bool CanRunNext() const;
  void EmptyInbox();
  size_t max_workers() const;
  size_t awake_workers() const { return workers_.size() - idle_workers_.size(); }
  bool IsFullyAwake() const;
  void EnsureEnoughWorkers(Commands& commands);
  void EnsureIdleWorker(Commands& commands);
  void MakeIdle(Worker& worker);
  Worker* TakeIdleWorker();
  void Forget(Worker& worker);
  void RequestAdjustment(Commands& commands);
  // Returns true if shutdown has begun and doesn't wait for `task`.
  bool IsAbandoned(const RunningTask& task) const;

  // The caller of the following functions must not hold `lock_`.
  void StartWorker(Worker& worker);
  void ScheduleAdjustment();
  void RunAllHere();

  const std::string thread_name_;
  const std::string unnecessary_wake_up_histogram_;
  const ThreadType type_;
  TaskTracker& tracker_;
  TaskRouter& router_;

  // `Start` sets these members, and nothing changes them later.
  TimeDelta may_block_threshold_;
  TimeDelta adjustment_period_;
  TimeDelta reclaim_time_;
  size_t initial_max_tasks_ = 0;
  scoped_refptr<SingleThreadTaskRunner> service_runner_;
  WorkerThreadObserver* observer_ = nullptr;
  // Null unless `ThreadGroupProfiler` is switched on.
  std::unique_ptr<ThreadGroupProfiler> profiler_;

  // New tasks arrive in `inbox_`, and workers move them to `queue_`. So threads that post tasks and
  // threads that run tasks rarely wait for each other: a worker needs `inbox_lock_` only if the
  // inbox may contain the next task, and a thread that posts a task needs `lock_` only if it may
  // have to wake a worker. For the same reason, the inbox and the members after `lock_` are on
  // different cache lines.
  alignas(64) Lock inbox_lock_;
  PooledTaskQueue inbox_;
  std::atomic<uint64_t> inbox_rank_ = 0;
  // Whether all threads that may run tasks are awake. If so, `Push` needn't wake one, since every
  // thread looks into the inbox before it sleeps.
  std::atomic<bool> is_fully_awake_ = false;

  // Guards all members below. A thread that needs both locks takes this one first, then
  // `inbox_lock_`.
  alignas(64) Lock lock_;
  PooledTaskQueue queue_;
  TaskLimit tasks_;
  TaskLimit best_effort_tasks_;
  // The number of tasks that may run at once, without the extra ones for tasks that are excused
  // from the limit (see `TaskLimit`).
  size_t baseline_max_tasks_ = 0;
  // The `sequence_num` of the last waiting task for which `ShouldYield` has told a thread to make
  // room. No other thread has to make room for the same task.
  std::optional<int32_t> yielded_to_;
  bool adjustment_requested_ = false;
  // Whether the kernel has refused to start a thread. If so, the group doesn't try to start another
  // thread until the next `AdjustMaxTasks`, unless it has no thread at all.
  bool lacks_threads_ = false;
  bool shutdown_started_ = false;
  bool joined_ = false;
  size_t next_worker_number_ = 0;
  std::vector<scoped_refptr<Worker>> workers_;
  // Sorted by `number`, from the highest to the lowest. The last worker is woken first.
  std::vector<Worker*> idle_workers_;
  // The surplus thread that was last told to end. It is joined when another surplus thread is told
  // to end.
  scoped_refptr<Worker> retired_worker_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_THREAD_GROUP_H_
