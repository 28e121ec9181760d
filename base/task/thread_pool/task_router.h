#ifndef BASE_TASK_THREAD_POOL_TASK_ROUTER_H_
#define BASE_TASK_THREAD_POOL_TASK_ROUTER_H_

#include <array>
#include <memory>
#include <span>
#include <string>

#include "base/memory/ref_counted.h"
#include "base/task/thread_pool/delayed_task_manager.h"
#include "base/task/thread_pool/sequence.h"
#include "base/task/thread_pool/task_tracker.h"
#include "base/task/thread_pool/thread_group.h"

namespace base {

// Takes the tasks for a pool and leads each to the thread group that runs it. The pool's task
// runners share this with the pool and may outlive the latter: then this refuses what they post.
// Any thread may call anything.
//
// A refused task is kept for ever, since its callback may belong to a sequence that has ended.
class TaskRouter : public RefCountedThreadSafe<TaskRouter> {
 public:
  // The name is for metrics.
  explicit TaskRouter(const std::string& pool_name);

  // Whether the task was accepted.
  bool PostDelayedTask(const Location& from_here, OnceClosure task, TimeDelta delay,
                       scoped_refptr<Sequence> sequence);
  bool PostTask(PendingTask task, scoped_refptr<Sequence> sequence);

  // Applies to the tasks that already wait, too.
  void UpdatePriority(Sequence& sequence, TaskPriority priority);

  ThreadGroup& GroupFor(const Sequence& sequence) const;

  // By the type of their threads. Those of optional groups may be null.
  std::span<const std::unique_ptr<ThreadGroup>> groups() const { return groups_; }
  TaskTracker& tracker() { return tracker_; }
  DelayedTaskManager& delayed_tasks() { return delayed_tasks_; }

 private:
  friend class RefCountedThreadSafe<TaskRouter>;
  ~TaskRouter() = default;

  // For a task that is due.
  bool PostTaskNow(PendingTask task, scoped_refptr<Sequence> sequence);

  TaskTracker tracker_;
  DelayedTaskManager delayed_tasks_;
  std::array<std::unique_ptr<ThreadGroup>, 5> groups_;
};

}  // namespace base

#endif  // BASE_TASK_THREAD_POOL_TASK_ROUTER_H_
