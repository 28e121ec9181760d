/*
 * Holds the tasks of one queue in running order and keeps the list of ready queues up to date.
 * Whenever the front task or the fence changes, `UpdateReadiness` decides whether this queue
 * belongs in that list. An immediate queue that runs empty first fetches the newly posted tasks.
 */
#include "base/scheduler/sequence_manager/work_queue.h"

#include <utility>

#include "base/scheduler/sequence_manager/task_queue_impl.h"

namespace base::sequence_manager {

// Both the remaining and the cancelled tasks keep their order. The caller decides when the
// cancelled ones are destroyed.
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

void WorkQueue::Push(Task task) {
  tasks_.push_back(std::move(task));
  // A task behind others doesn't change the front, so readiness stays the same.
  if (tasks_.size() == 1) UpdateReadiness();
}

void WorkQueue::PushToFront(Task task) {
  tasks_.push_front(std::move(task));
  UpdateReadiness();
}

Task WorkQueue::TakeFront() {
  // Another thread has written the arguments of the tasks, so they aren't in this processor's
  // cache. This starts to load the arguments of a later task, to have them ready when that task
  // runs.
  constexpr size_t kLookAhead = 3;
  if (const Task* later = tasks_.Peek(kLookAhead)) later->task.Prefetch();
  Task task = tasks_.pop_front();
  OnTasksTaken();
  return task;
}

bool WorkQueue::RemoveCancelledTasksFromFront() {
  std::vector<Task> cancelled;
  while (!tasks_.empty() && tasks_.front().IsCancelled()) cancelled.push_back(tasks_.pop_front());
  if (cancelled.empty()) return false;
  // `cancelled` still holds the tasks here, so their destructors run only after the queue is
  // consistent again.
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
  UpdateReadiness();
}

TaskDeque WorkQueue::TakeAll() {
  TaskDeque tasks;
  tasks.swap(tasks_);
  // Unlike `OnTasksTaken`, this doesn't fetch new tasks, so the queue stays empty.
  UpdateReadiness();
  return tasks;
}

bool WorkQueue::SetFence(std::optional<TaskOrder> fence) {
  const bool was_blocked = BlockedByFence();
  fence_ = fence;
  UpdateReadiness();
  // An empty queue with a fence counts as blocked, so it must be excluded here: no task was
  // unblocked.
  return was_blocked && !tasks_.empty() && !BlockedByFence();
}

bool WorkQueue::BlockedByFence() const {
  return fence_ && (tasks_.empty() || tasks_.front().order() >= *fence_);
}

void WorkQueue::OnTasksTaken() {
  if (tasks_.empty() && type_ == Type::kImmediate)
    TakeImmediateIncomingQueueTasks();
  else
    UpdateReadiness();
  task_queue_->TraceQueueSize();
}

void WorkQueue::UpdateReadiness() {
  const bool is_ready = !tasks_.empty() && !BlockedByFence() && task_queue_->IsQueueEnabled();
  // Acting only on a change keeps the queue from being listed twice.
  if (is_ready == std::exchange(is_ready_, is_ready)) return;
  if (is_ready)
    ready_queues_->push_back(this);
  else
    std::erase(*ready_queues_, this);
}

}  // namespace base::sequence_manager
