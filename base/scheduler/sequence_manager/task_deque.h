#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_DEQUE_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_DEQUE_H_

#include <stddef.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "base/scheduler/sequence_manager/task.h"

namespace base::sequence_manager {

// Tasks in order, for handing over from thread to thread: one fills a deque while the other empties
// a second one, and then they swap. So a deque that runs empty keeps its memory for the next tasks,
// unless these needed only a small part of it.
class TaskDeque {
 public:
  TaskDeque() = default;
  TaskDeque(TaskDeque&& other) noexcept { swap(other); }
  TaskDeque& operator=(TaskDeque&& other) noexcept {
    TaskDeque(std::move(other)).swap(*this);
    return *this;
  }

  bool empty() const { return size() == 0; }
  size_t size() const { return tasks_.size() - first_; }
  Task& front() { return tasks_[first_]; }
  const Task& front() const { return tasks_[first_]; }
  const Task& operator[](size_t index) const { return tasks_[first_ + index]; }

  void push_back(Task&& task) {
    // Otherwise a deque that never runs empty would grow for ever.
    if (first_ > tasks_.size() / 2 && tasks_.size() == tasks_.capacity())
      tasks_.erase(tasks_.begin(), tasks_.begin() + std::exchange(first_, 0));
    tasks_.push_back(std::move(task));
  }
  // Slow unless a task was taken before.
  void push_front(Task&& task) {
    if (first_ > 0)
      tasks_[--first_] = std::move(task);
    else
      tasks_.insert(tasks_.begin(), std::move(task));
  }

  // There must be one.
  Task pop_front() {
    // What is bound was written by another thread, so it takes a while to come here.
    if (size() > kLookAhead) (*this)[kLookAhead].task.Prefetch();
    Task task = std::move(tasks_[first_++]);
    if (empty()) Clear();
    return task;
  }

  void swap(TaskDeque& other) noexcept {
    tasks_.swap(other.tasks_);
    std::swap(first_, other.first_);
  }

 private:
  static constexpr size_t kLookAhead = 3;
  static constexpr size_t kAlwaysKept = 64;

  void Clear() {
    if (tasks_.capacity() > std::max(kAlwaysKept, 4 * tasks_.size()))
      tasks_ = std::vector<Task>();
    else
      tasks_.clear();
    first_ = 0;
  }

  std::vector<Task> tasks_;
  // Those before it were taken.
  size_t first_ = 0;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_DEQUE_H_
