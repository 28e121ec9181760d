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

// A `ShutdownBlocker` that isn't null keeps the pool's shutdown from completing until it is
// destroyed.
struct StopBlockingShutdown {
  void operator()(TaskTracker* tracker) const;
};
using ShutdownBlocker = std::unique_ptr<TaskTracker, StopBlockingShutdown>;

// A task of the thread pool, with what the pool has to know about it. An object without a callback
// means "no task".
struct PooledTask : PendingTask {
  PooledTask();
  // Makes a task that belongs to no sequence, so that it may run at the same time as any other.
  PooledTask(PendingTask&& task, const TaskTraits& traits);
  PooledTask(PendingTask&& task, PooledSequencedTaskRunner& sequence);
  PooledTask(PooledTask&&);
  PooledTask& operator=(PooledTask&&);
  ~PooledTask();

  explicit operator bool() const { return static_cast<bool>(task); }

  TaskTraits traits;
  // If the task brings one more thread to a `Job`: the number of threads that already work on the
  // job. Otherwise 0.
  uint8_t worker_count = 0;
  // Whether this is the first task of a `Job`.
  bool starts_job = false;
  ThreadType priority = ThreadType::kDefault;
  SequenceToken token;
  // Null for a task that belongs to no sequence.
  scoped_refptr<PooledSequencedTaskRunner> sequence;
  // Set while a `kBlockShutdown` task waits or runs. Null for other tasks.
  ShutdownBlocker shutdown_blocker;
};

// Makes a task that is due after `delay`, or at once if `delay` isn't positive.
PendingTask MakePendingTask(const Location& from_here, OnceClosure task, TimeDelta delay);

// Returns how important a task with these traits is if the current thread posts it. This can depend
// on the thread: a `ThreadType` in the traits never makes a task more important than the one that
// posts it.
ThreadType PriorityForTraits(const TaskTraits& traits);

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_H_
