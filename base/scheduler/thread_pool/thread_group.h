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

// Threads of one type that run the tasks of one queue. The group starts threads as they are needed
// and keeps one ready for the next task. While tasks block, others run in their place on surplus
// threads, which end when they have been without work for long. A call that will block makes room
// at once, one that only may block does so when it has lasted for a while.
//
// When the system has no thread left the group makes do with those it has and tries again later.
// Tasks without any thread end the process, since shutdown could wait for them for ever.
//
// Any thread may call anything, apart from `Start` and `Join`, which have one caller.
class ThreadGroup {
 public:
  struct Settings {
    size_t max_tasks;
    size_t max_best_effort_tasks;
    // How long surplus threads stay without work.
    TimeDelta reclaim_time;
    // Runs the group's own delayed tasks until the pool shuts down.
    scoped_refptr<SingleThreadTaskRunner> service_runner;
    // May be null.
    WorkerThreadObserver* observer;
    // How long a call that may block must last to make room, if not as long as the type of the
    // threads suggests.
    std::optional<TimeDelta> may_block_threshold = {};
  };

  // `label` is that of the group, `histogram_label` has the pool's in front.
  ThreadGroup(std::string_view label, std::string_view histogram_label, ThreadType type,
              TaskTracker& tracker, TaskRouter& router);
  ThreadGroup(const ThreadGroup&) = delete;
  ThreadGroup& operator=(const ThreadGroup&) = delete;
  ~ThreadGroup();

  // Until then tasks are only queued.
  void Start(const Settings& settings);

  ThreadType type() const { return type_; }
  // The limit that the group was started with, as far as it can have threads for it.
  size_t initial_max_tasks() const { return initial_max_tasks_; }
  // Changes the limit, up to the initial one. Running tasks go on, and blocked ones still make
  // room.
  void SetMaxTasks(size_t max_tasks);

  void Push(PooledTask&& task);
  // The task of `sequence` that waits here, if any.
  PooledTask Remove(const PooledSequencedTaskRunner& sequence);

  // Asked by work that belongs to this group and runs on `worker_count` threads: whether the
  // calling one is of another group, or is needed for a task that is more important or has far
  // fewer threads. Only one is told so for each task that waits.
  bool ShouldYield(ThreadType priority, size_t worker_count);

  void OnCanRunPolicyChanged();
  void OnShutdownStarted();
  // Makes room for tasks behind those that have been blocked for long, and tries again to start
  // threads. Until shutdown the group has this called itself.
  void AdjustMaxTasks();

  // Ends the threads once their running tasks are done. What is left in the queue, and what still
  // arrives, runs or is dropped on the calling thread.
  void Join();

  // Whether nothing runs or waits.
  bool IsIdleForTesting();

 private:
  class Worker;
  class Commands;

  // Called by workers: without a task, after one, and inside one.
  PooledTask GetWork(Worker& worker);
  PooledTask SwapTask(PooledTask&& next_of_sequence, Worker& worker);
  void OnBlockingStarted(Worker& worker, BlockingType type);
  void OnBlockingTypeUpgraded(Worker& worker);
  void OnBlockingEnded(Worker& worker);

  // The lock must be held for these.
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
  // Whether nobody waits for the task any more.
  bool IsAbandoned(const RunningTask& task) const;

  // The lock must not be held for these.
  void StartWorker(Worker& worker);
  void ScheduleAdjustment();
  void RunAllHere();

  const std::string thread_name_;
  const std::string unnecessary_wake_up_histogram_;
  const ThreadType type_;
  TaskTracker& tracker_;
  TaskRouter& router_;

  // Set by `Start`.
  TimeDelta may_block_threshold_;
  TimeDelta adjustment_period_;
  TimeDelta reclaim_time_;
  size_t initial_max_tasks_ = 0;
  scoped_refptr<SingleThreadTaskRunner> service_runner_;
  WorkerThreadObserver* observer_ = nullptr;
  // Null unless the program wants its pool profiled.
  std::unique_ptr<ThreadGroupProfiler> profiler_;

  // Tasks arrive here. So those who post and those who run get in each other's way only when the
  // queue below has nothing older, or when there may be a thread to wake. For the same reason the
  // two parts share no cache line.
  alignas(64) Lock inbox_lock_;
  PooledTaskQueue inbox_;
  std::atomic<uint64_t> inbox_rank_ = 0;
  // Every thread that may run is awake, and looks into the inbox before it sleeps.
  std::atomic<bool> is_fully_awake_ = false;

  // Guards the rest. Taken before that of the inbox.
  alignas(64) Lock lock_;
  PooledTaskQueue queue_;
  TaskLimit tasks_;
  TaskLimit best_effort_tasks_;
  // The limit of tasks while none is excused.
  size_t baseline_max_tasks_ = 0;
  // The number of the last task that a thread was told to make way for.
  std::optional<int32_t> yielded_to_;
  bool adjustment_requested_ = false;
  // A thread couldn't be started: the live ones have to do until the next adjustment.
  bool lacks_threads_ = false;
  bool shutdown_started_ = false;
  bool joined_ = false;
  size_t next_worker_number_ = 0;
  std::vector<scoped_refptr<Worker>> workers_;
  // In the order of falling numbers. The last one is woken first.
  std::vector<Worker*> idle_workers_;
  // Has ended or is about to, and is joined when the next one retires.
  scoped_refptr<Worker> retired_worker_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_THREAD_GROUP_H_
