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

// Accepts the tasks that are posted to a thread pool, and queues each of them in the thread group
// that runs it. The pool shares the router with its task runners. If a task runner outlives the
// pool, the router refuses the tasks that are posted to it. Thread-safe.
//
// The callback of a refused task is never destroyed, because its arguments may belong to a sequence
// that has ended. If a task is posted after its pool was destroyed, and the process has another
// pool by then, the router logs an error.
class TaskRouter : public RefCountedThreadSafe<TaskRouter> {
 public:
  // `pool_name` becomes a part of the names of histograms.
  explicit TaskRouter(const std::string& pool_name);

  // Returns whether the task was accepted.
  bool PostTask(PooledTask&& task);

  // Called when the priority of `sequence` has changed from `previous` to another one. Moves the
  // waiting task of the sequence to the queue for the new priority.
  void OnPriorityChanged(const PooledSequencedTaskRunner& sequence, ThreadType previous);

  // Makes a task runner whose tasks all run on one thread. `kind` determines whether other task
  // runners may share this thread.
  scoped_refptr<SingleThreadTaskRunner> CreateSingleThreadTaskRunner(const TaskTraits& traits,
                                                                     WorkerThread::Kind kind);

  ThreadGroup& GroupFor(ThreadType priority, ThreadPolicy policy) const;

  // Ends the pool's threads and destroys the remaining tasks. Called when the pool is destroyed,
  // after its service thread has ended.
  void Close();

  // The thread groups, indexed by the `ThreadType` of their threads. Some groups only exist if a
  // feature flag is enabled, and are null otherwise.
  std::span<const std::unique_ptr<ThreadGroup>> groups() const { return groups_; }
  SingleThreadWorkers& single_thread_workers() { return single_thread_workers_; }
  TaskTracker& tracker() { return tracker_; }
  DelayedTaskManager& delayed_tasks() { return delayed_tasks_; }

 private:
  friend class RefCountedThreadSafe<TaskRouter>;
  ~TaskRouter() = default;

  // Queues a task that is due. Returns whether the task was accepted.
  bool PostTaskNow(PooledTask&& task);
  void Refuse(PooledTask&& task) const;
  // Puts the task into the queue of the thread or the thread group that runs it.
  void Queue(PooledTask&& task) const;

  TaskTracker tracker_;
  DelayedTaskManager delayed_tasks_;
  std::array<std::unique_ptr<ThreadGroup>, 5> groups_;
  SingleThreadWorkers single_thread_workers_{tracker_};
  std::atomic<bool> closed_ = false;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_TASK_ROUTER_H_
