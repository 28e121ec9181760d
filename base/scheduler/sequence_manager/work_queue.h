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

// Takes the cancelled tasks out of a queue. Destroying them may do anything, so the caller first
// brings itself in order.
std::vector<Task> ExtractCancelledTasks(TaskDeque& tasks);

// The tasks of a task queue that can run now: each has one work queue for its immediate tasks and
// one for delayed tasks that are due. Used on the manager's thread.
class WorkQueue {
 public:
  enum class Type { kImmediate, kDelayed };

  // Enters itself into `ready_queues` whenever its first task may run, and leaves when not.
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

  // There must be one. An immediate work queue that runs empty takes the next tasks over from the
  // task queue at once; the same goes for the removal of tasks.
  Task TakeFront();

  // Destroys the cancelled tasks in front of the first other one, or all of them. Returns whether
  // there were any. May have ended the task queue.
  bool RemoveCancelledTasksFromFront();
  bool RemoveAllCancelledTasks();

  // For an empty immediate work queue.
  void TakeImmediateIncomingQueueTasks();

  // Empties the queue.
  TaskDeque TakeAll();

  // Tasks at or behind the fence don't run. Returns whether that unblocked the first task.
  bool SetFence(std::optional<TaskOrder> fence);
  // An empty queue with a fence counts as blocked.
  bool BlockedByFence() const;

  // Called when the task queue was enabled or disabled.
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
