#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_QUEUE_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_QUEUE_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <vector>

#include "base/core/raw_ptr.h"
#include "base/scheduler/sequence_manager/task.h"
#include "base/scheduler/sequence_manager/task_deque.h"

namespace base::sequence_manager {

class TaskQueueImpl;

// Removes the cancelled tasks from `tasks` and returns them. Before the caller destroys the
// returned tasks, it must bring the queue that owns `tasks` into a consistent state: the
// destructors of a task's arguments may use this queue.
std::vector<Task> ExtractCancelledTasks(TaskDeque& tasks);

// Holds the tasks of a task queue that are due. Each task queue has two work queues: one for
// immediate tasks, and one for delayed tasks. Only used on the sequence manager's thread.
class WorkQueue {
 public:
  enum class Type { kImmediate, kDelayed };

  // The work queue adds itself to `ready_queues` when its first task may run, and removes itself
  // when the first task may not run any more.
  WorkQueue(TaskQueueImpl* task_queue, Type type, std::vector<WorkQueue*>* ready_queues,
            uint8_t priority)
      : task_queue_(task_queue), type_(type), ready_queues_(ready_queues), priority_(priority) {}
  WorkQueue(const WorkQueue&) = delete;
  WorkQueue& operator=(const WorkQueue&) = delete;

  TaskQueueImpl* task_queue() const { return task_queue_; }
  Type type() const { return type_; }
  uint8_t priority() const { return priority_; }
  const TaskDeque& tasks() const { return tasks_; }

  void SetPriority(uint8_t priority) { priority_ = priority; }

  void Push(Task task);
  void PushToFront(Task task);

  // Removes the first task and returns it. The work queue must not be empty.
  //
  // If no task is left in a work queue for immediate tasks, the function fetches the tasks that
  // were posted in the meantime. The functions that remove cancelled tasks do this, too.
  Task TakeFront();

  // Destroys the cancelled tasks at the front of the queue, up to the first one that isn't
  // cancelled. Returns whether any task was destroyed. Destroying a task may close the task queue.
  bool RemoveCancelledTasksFromFront();
  // Destroys all cancelled tasks. Returns whether any task was destroyed. Destroying a task may
  // close the task queue.
  bool RemoveAllCancelledTasks();

  // Takes the tasks that were posted to the task queue since the last call. May only be called for
  // an immediate work queue, and only if it is empty.
  void TakeImmediateIncomingQueueTasks();

  // Removes all tasks and returns them.
  TaskDeque TakeAll();

  // Sets the fence, or removes it if `fence` is std::nullopt. Only tasks before the fence may run.
  // Returns true if the previous fence blocked the first task, and the new one doesn't.
  bool SetFence(std::optional<TaskOrder> fence);
  // Returns whether a fence blocks the first task. Also returns true if there is a fence, but no
  // task.
  bool BlockedByFence() const;

  // Must be called when the task queue was enabled or disabled.
  void UpdateReadiness();

 private:
  void OnTasksTaken();

  const raw_ptr<TaskQueueImpl> task_queue_;
  const Type type_;
  const raw_ptr<std::vector<WorkQueue*>> ready_queues_;
  bool is_ready_ = false;
  uint8_t priority_;
  std::optional<TaskOrder> fence_;
  TaskDeque tasks_;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_WORK_QUEUE_H_
