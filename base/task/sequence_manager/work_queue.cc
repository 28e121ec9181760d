/*
 * Holds tasks in a deque and keeps at most one entry for the queue in `ready_set_`, keyed by
 * priority and the order of the front task. Methods that change the front, the priority or the
 * fence also update that entry. A queue that is empty or blocked by its fence has no entry.
 */
#include "base/task/sequence_manager/work_queue.h"

#include "base/task/sequence_manager/task_queue_impl.h"

namespace base::sequence_manager {

std::vector<Task> ExtractCancelledTasks(TaskDeque& tasks) {
  std::vector<Task> cancelled;
  TaskDeque others;
  while (!tasks.empty()) {
    Task task = tasks.pop_front();
    if (task.IsCancelled())
      cancelled.push_back(std::move(task));
    else
      others.push_back(std::move(task));
  }
  tasks = std::move(others);
  return cancelled;
}

void WorkQueue::SetPriority(uint8_t priority) {
  priority_ = priority;
  UpdateReadySet();
}

void WorkQueue::Push(Task task) {
  tasks_.push_back(std::move(task));
  // A task added behind others leaves the front, and so the key, unchanged.
  if (tasks_.size() == 1) UpdateReadySet();
}

void WorkQueue::PushToFront(Task task) {
  tasks_.push_front(std::move(task));
  UpdateReadySet();
}

Task WorkQueue::TakeFront() {
  Task task = tasks_.pop_front();
  OnTasksTaken();
  return task;
}

bool WorkQueue::RemoveCancelledTasksFromFront() {
  // Destroyed only on return, when the ready set is up to date again, because destroying a task
  // can run destructors of whatever it holds.
  std::vector<Task> cancelled;
  while (!tasks_.empty() && tasks_.front().IsCancelled()) cancelled.push_back(tasks_.pop_front());
  if (cancelled.empty()) return false;
  OnTasksTaken();
  return true;
}

bool WorkQueue::RemoveAllCancelledTasks() {
  const std::vector<Task> cancelled = ExtractCancelledTasks(tasks_);
  if (cancelled.empty()) return false;
  OnTasksTaken();
  return true;
}

void WorkQueue::TakeImmediateIncomingQueueTasks() {
  task_queue_->TakeImmediateIncomingQueueTasks(&tasks_);
  UpdateReadySet();
}

TaskDeque WorkQueue::TakeAll() {
  TaskDeque tasks = std::move(tasks_);
  UpdateReadySet();
  return tasks;
}

bool WorkQueue::SetFence(std::optional<TaskOrder> fence) {
  const bool was_blocked = BlockedByFence();
  fence_ = fence;
  UpdateReadySet();
  // An empty queue with a fence counts as blocked, so this is true only if a waiting task became
  // runnable.
  return was_blocked && !tasks_.empty() && !BlockedByFence();
}

bool WorkQueue::BlockedByFence() const {
  return fence_ && (tasks_.empty() || tasks_.front().order() >= *fence_);
}

void WorkQueue::OnTasksTaken() {
  if (tasks_.empty() && type_ == Type::kImmediate)
    TakeImmediateIncomingQueueTasks();
  else
    UpdateReadySet();
}

void WorkQueue::UpdateReadySet() {
  ReadySet::node_type node;
  // Must use the old position before the key changes. The extracted node is reused with the new
  // key, or freed by the early return below.
  if (position_) node = ready_set_->extract(*position_);
  position_.reset();
  if (tasks_.empty() || BlockedByFence()) return;

  const ReadySet::key_type key(priority_, tasks_.front().order());
  if (!node) {
    position_ = ready_set_->emplace(key, this).first;
  } else {
    node.key() = key;
    position_ = ready_set_->insert(std::move(node)).position;
  }
}

}  // namespace base::sequence_manager
