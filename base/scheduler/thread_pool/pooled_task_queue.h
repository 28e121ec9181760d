#ifndef BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_QUEUE_H_
#define BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_QUEUE_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <vector>

#include "base/containers/segmented_queue.h"
#include "base/scheduler/thread_pool/pooled_task.h"

namespace base {

// The tasks that are waiting for a thread of the pool. The most important task is the next one.
// Among equally important tasks, the next one is the task whose `Job` has the fewest threads, and
// among those the task that was posted first.
class PooledTaskQueue {
 public:
  bool empty() const { return size() == 0; }
  size_t size() const { return in_order_.size() + heap_.size(); }
  size_t best_effort_size() const { return best_effort_size_; }
  // Returns the priority of the next task, or std::nullopt if the queue is empty. In comparisons,
  // std::nullopt is less than any priority.
  std::optional<ThreadType> top_priority() const;
  // Returns the rank of the next task, or 0 if the queue is empty. If several queues share a
  // thread, the task with the greatest rank has to run first.
  uint64_t top_rank() const { return empty() ? 0 : Rank(top()); }

  void Push(PooledTask&& task);
  // Returns the next task. The queue must not be empty.
  const PooledTask& top() const { return IsFirstInOrder() ? in_order_.front() : heap_.front(); }
  // Removes the next task and returns it. The queue must not be empty.
  PooledTask Pop();

  // Removes the task of `sequence` from the queue and returns it. Returns an empty task if the
  // queue has no task of this sequence.
  PooledTask Remove(const PooledSequencedTaskRunner& sequence);

 private:
  static uint64_t Rank(const PooledTask& task);
  static bool GoesAfter(const PooledTask& a, const PooledTask& b) { return Rank(a) < Rank(b); }
  bool IsFirstInOrder() const;

  // Most tasks are pushed in the order in which they have to run. They are in `in_order_`, and all
  // others are in `heap_`. A heap for all tasks would be slow.
  SegmentedQueue<PooledTask> in_order_;
  std::vector<PooledTask> heap_;
  size_t best_effort_size_ = 0;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_QUEUE_H_
