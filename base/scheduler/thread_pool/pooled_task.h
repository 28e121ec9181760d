#ifndef BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_H_
#define BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_H_

#include <memory>

#include "base/memory/ref_counted.h"
#include "base/task/pending_task.h"
#include "base/task/task_traits.h"
#include "base/threading/sequence_token.h"

namespace base {

class PooledSequencedTaskRunner;
class TaskTracker;

// As long as a `ShutdownBlocker` exists and isn't null, the pool's shutdown can't complete.
struct StopBlockingShutdown {
  void operator()(TaskTracker* tracker) const;
};
using ShutdownBlocker = std::unique_ptr<TaskTracker, StopBlockingShutdown>;

// A task of the thread pool, together with its traits and its sequence. If an object has no
// callback, it stands for "no task".
struct PooledTask : PendingTask {
  PooledTask();
  // Makes a task that belongs to no sequence. Such a task may run at the same time as any other.
  PooledTask(PendingTask&& task, const TaskTraits& traits);
  PooledTask(PendingTask&& task, PooledSequencedTaskRunner& sequence);
  PooledTask(PooledTask&&);
  PooledTask& operator=(PooledTask&&);
  ~PooledTask();

  explicit operator bool() const { return static_cast<bool>(task); }

  TaskTraits traits;
  // If the task brings one more thread to a `Job`, this is the number of threads that already work
  // on the job. For all other tasks, this is 0.
  uint8_t worker_count = 0;
  // Whether this is the first task of a `Job`.
  bool starts_job = false;
  ThreadType priority = ThreadType::kDefault;
  SequenceToken token;
  // Null for a task that belongs to no sequence.
  scoped_refptr<PooledSequencedTaskRunner> sequence;
  // Set for a `kBlockShutdown` task as long as it is waiting or running. Null for all other tasks.
  ShutdownBlocker shutdown_blocker;
};

// Makes a task that is due after `delay`, or at once if `delay` isn't positive.
PendingTask MakePendingTask(const Location& from_here, OnceClosure task, TimeDelta delay);

// Returns how important a task with these traits is if the current thread posts it. If the traits
// contain a `ThreadType`, the task never becomes more important than the task that posts it.
ThreadType PriorityForTraits(const TaskTraits& traits);

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_H_
