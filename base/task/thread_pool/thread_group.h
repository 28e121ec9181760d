#ifndef BASE_TASK_THREAD_POOL_THREAD_GROUP_H_
#define BASE_TASK_THREAD_POOL_THREAD_GROUP_H_

#include <stddef.h>

#include <string>
#include <string_view>
#include <vector>

#include "base/core/lock.h"
#include "base/core/scoped_blocking_call.h"
#include "base/task/single_thread_task_runner.h"
#include "base/task/thread_pool/sequence_queue.h"
#include "base/task/thread_pool/task_limit.h"
#include "base/task/thread_pool/task_tracker.h"

namespace base {

class TaskRouter;

// Threads of one type that run the sequences of one queue. The group starts threads as they are
// needed and keeps one ready for the next task. While tasks block, others run in their place on
// surplus threads, which end when they have been without work for long.
//
// Any thread may call anything, apart from `Start` and `Join`, which have one caller.
class ThreadGroup {
 public:
  static constexpr size_t kMaxWorkers = 256;

  struct Settings {
    size_t max_tasks;
    size_t max_best_effort_tasks;
    // How long surplus threads stay without work.
    TimeDelta reclaim_time;
    // Runs the group's own delayed tasks until the pool shuts down.
    scoped_refptr<SingleThreadTaskRunner> service_runner;
  };

  // `label` is that of the group, `histogram_label` has the pool's in front.
  ThreadGroup(std::string_view label, std::string_view histogram_label, ThreadType type,
              TaskTracker& tracker, TaskRouter& router);
  ThreadGroup(const ThreadGroup&) = delete;
  ThreadGroup& operator=(const ThreadGroup&) = delete;
  ~ThreadGroup();

  // Until then sequences are only queued.
  void Start(const Settings& settings);

  void Push(RegisteredSequence sequence);
  // Null if `sequence` doesn't wait here.
  RegisteredSequence Remove(const Sequence& sequence);

  void OnCanRunPolicyChanged();
  void OnShutdownStarted();

  // Ends the threads once their running tasks are done, then drops what is queued and what still
  // arrives.
  void Join();

 private:
  class Worker;
  struct RunningTask;
  class Commands;
  struct QueuedTasks {
    size_t best_effort;
    size_t others;
  };

  // Called by workers: without a task, after one, and inside one.
  RegisteredSequence GetWork(Worker& worker);
  RegisteredSequence SwapProcessedSequence(RegisteredSequence processed, Worker& worker);
  void OnBlockingStarted(Worker& worker, BlockingType type);
  void OnBlockingTypeUpgraded(Worker& worker);
  void OnBlockingEnded(Worker& worker);

  // The lock must be held for these.
  RegisteredSequence TakeWork(Worker& worker, Commands& commands);
  bool CanRunNext() const;
  QueuedTasks CountRunnable() const;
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
  void AdjustMaxTasks();
  // On the calling thread.
  void RunHere(RegisteredSequence sequence);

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

  Lock lock_;
  SequenceQueue queue_;
  TaskLimit tasks_;
  TaskLimit best_effort_tasks_;
  bool adjustment_scheduled_ = false;
  bool shutdown_started_ = false;
  bool joined_ = false;
  size_t next_worker_number_ = 0;
  std::vector<scoped_refptr<Worker>> workers_;
  // In the order of falling numbers: the last one is woken first.
  std::vector<Worker*> idle_workers_;
  // Has ended or is about to, and is joined when the next one retires.
  scoped_refptr<Worker> retired_worker_;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_THREAD_GROUP_H_
