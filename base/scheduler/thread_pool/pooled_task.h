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

// While one that isn't null exists, shutdown waits.
struct StopBlockingShutdown {
  void operator()(TaskTracker* tracker) const;
};
using ShutdownBlocker = std::unique_ptr<TaskTracker, StopBlockingShutdown>;

// A task on its way through the pool. Without a callback it stands for no task.
struct PooledTask : PendingTask {
  PooledTask();
  // A task that stands alone.
  PooledTask(PendingTask&& task, const TaskTraits& traits);
  PooledTask(PendingTask&& task, PooledSequencedTaskRunner& sequence);
  PooledTask(PooledTask&&);
  PooledTask& operator=(PooledTask&&);
  ~PooledTask();

  explicit operator bool() const { return static_cast<bool>(task); }

  TaskTraits traits;
  // For the task that brings a further thread to a job: how many that has already.
  uint8_t worker_count = 0;
  // It is the first of those.
  bool starts_job = false;
  ThreadType priority = ThreadType::kDefault;
  SequenceToken token;
  // Null for a task that stands alone.
  scoped_refptr<PooledSequencedTaskRunner> sequence;
  // For a task that blocks shutdown already while it waits.
  ShutdownBlocker shutdown_blocker;
};

// `delay` is that of `TaskRunner::PostDelayedTask`.
PendingTask MakePendingTask(const Location& from_here, OnceClosure task, TimeDelta delay);

// How important tasks with these traits are when the current thread posts them.
ThreadType PriorityForTraits(const TaskTraits& traits);

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_H_
