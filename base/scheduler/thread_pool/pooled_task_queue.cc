#include "base/scheduler/thread_pool/pooled_task_queue.h"

#include <algorithm>
#include <utility>

#include "base/scheduler/thread_pool/pooled_sequenced_task_runner.h"

namespace base {

std::optional<ThreadType> PooledTaskQueue::top_priority() const {
  if (empty()) return std::nullopt;
  return top().priority;
}

void PooledTaskQueue::Push(PooledTask&& task) {
  best_effort_size_ += task.priority == ThreadType::kBackground;
  if (!in_order_.empty() && GoesAfter(in_order_.back(), task)) {
    heap_.push_back(std::move(task));
    std::push_heap(heap_.begin(), heap_.end(), &GoesAfter);
    return;
  }
  in_order_.push_back(std::move(task));
}

PooledTask PooledTaskQueue::Pop() {
  best_effort_size_ -= top_priority() == ThreadType::kBackground;
  if (IsFirstInOrder()) return in_order_.pop_front();
  std::pop_heap(heap_.begin(), heap_.end(), &GoesAfter);
  PooledTask task = std::move(heap_.back());
  heap_.pop_back();
  return task;
}

PooledTask PooledTaskQueue::Remove(const PooledSequencedTaskRunner& sequence) {
  PooledTask removed;
  PooledTaskQueue others;
  while (!empty()) {
    PooledTask task = Pop();
    if (task.sequence == &sequence) {
      removed = std::move(task);
    } else {
      others.Push(std::move(task));
    }
  }
  *this = std::move(others);
  return removed;
}

uint64_t PooledTaskQueue::Rank(const PooledTask& task) {
  // The rank has three parts: the priority in the upper bits, the number of threads of the task's
  // `Job` in the middle, and the time in microseconds in the lower 52 bits, which is enough for a
  // century. Fewer threads and an earlier time lead to a greater rank.
  constexpr int kTimeBits = 52, kWorkerCountBits = 8;
  return ((static_cast<uint64_t>(task.priority) + 1) << (kWorkerCountBits + kTimeBits)) -
         (uint64_t{task.worker_count} << kTimeBits) -
         static_cast<uint64_t>(task.queue_time.ToInternalValue());
}

bool PooledTaskQueue::IsFirstInOrder() const {
  return heap_.empty() || (!in_order_.empty() && !GoesAfter(in_order_.front(), heap_.front()));
}

}  // namespace base
