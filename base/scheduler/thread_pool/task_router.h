#ifndef BASE_SCHEDULER_THREAD_POOL_TASK_ROUTER_H_
#define BASE_SCHEDULER_THREAD_POOL_TASK_ROUTER_H_

#include <array>
#include <atomic>
#include <memory>
#include <span>
#include <string>

#include "base/memory/ref_counted.h"
#include "base/scheduler/thread_pool/delayed_task_manager.h"
#include "base/scheduler/thread_pool/pooled_task.h"
#include "base/scheduler/thread_pool/single_thread_workers.h"
#include "base/scheduler/thread_pool/task_tracker.h"
#include "base/scheduler/thread_pool/thread_group.h"

namespace base {

// Takes the tasks for a pool and leads each to the thread group that runs it. The pool's task
// runners share this with the pool and may outlive the latter: then this refuses what they post.
// Any thread may call anything.
//
// A refused task is kept for ever, since its callback may belong to a sequence that has ended.
// Somebody who posts to a pool that is gone while there is another one finds an error in the log.
class TaskRouter : public RefCountedThreadSafe<TaskRouter> {
 public:
  // The name is for metrics.
  explicit TaskRouter(const std::string& pool_name);

  // Whether the task was accepted.
  bool PostTask(PooledTask&& task);

  // Lets the waiting tasks of `sequence` follow a change of its priority.
  void OnPriorityChanged(const PooledSequencedTaskRunner& sequence, ThreadType previous);

  // A runner whose tasks all run on one thread, which it shares or has for itself.
  scoped_refptr<SingleThreadTaskRunner> CreateSingleThreadTaskRunner(const TaskTraits& traits,
                                                                     WorkerThread::Kind kind);

  ThreadGroup& GroupFor(ThreadType priority, ThreadPolicy policy) const;

  // Called at the end of the pool, when its service thread has ended: ends the other threads and
  // drops all tasks.
  void Close();

  // By the type of their threads. Those of optional groups may be null.
  std::span<const std::unique_ptr<ThreadGroup>> groups() const { return groups_; }
  SingleThreadWorkers& single_thread_workers() { return single_thread_workers_; }
  TaskTracker& tracker() { return tracker_; }
  DelayedTaskManager& delayed_tasks() { return delayed_tasks_; }

 private:
  friend class RefCountedThreadSafe<TaskRouter>;
  ~TaskRouter() = default;

  // For a task that is due.
  bool PostTaskNow(PooledTask&& task);
  void Refuse(PooledTask&& task) const;
  // Has the task wait for its thread.
  void Queue(PooledTask&& task) const;

  TaskTracker tracker_;
  DelayedTaskManager delayed_tasks_;
  std::array<std::unique_ptr<ThreadGroup>, 5> groups_;
  SingleThreadWorkers single_thread_workers_{tracker_};
  std::atomic<bool> closed_ = false;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_TASK_ROUTER_H_
