#ifndef BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_QUEUE_H_
#define BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_QUEUE_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <vector>

#include "base/containers/segmented_queue.h"
#include "base/scheduler/thread_pool/pooled_task.h"

namespace base {

// The tasks that wait for a thread of the pool. The next task is the most important one. Among
// equally important ones it is the one whose `Job` has the fewest threads, and then the one that
// was posted first.
class PooledTaskQueue {
 public:
  bool empty() const { return size() == 0; }
  size_t size() const { return in_order_.size() + heap_.size(); }
  size_t best_effort_size() const { return best_effort_size_; }
  // The priority of the next task. Returns std::nullopt, which is less than any priority, if the
  // queue is empty.
  std::optional<ThreadType> top_priority() const;
  // The rank of the next task, or 0 if the queue is empty. Among several queues, the one with the
  // greatest rank has the task that goes first.
  uint64_t top_rank() const { return empty() ? 0 : Rank(top()); }

  void Push(PooledTask&& task);
  // The next task. The queue must not be empty.
  const PooledTask& top() const { return IsFirstInOrder() ? in_order_.front() : heap_.front(); }
  // Removes the next task and returns it. The queue must not be empty.
  PooledTask Pop();

  // Removes the task of `sequence` from the queue and returns it. Returns no task if the queue has
  // none of this sequence.
  PooledTask Remove(const PooledSequencedTaskRunner& sequence);

 private:
  static uint64_t Rank(const PooledTask& task);
  static bool GoesAfter(const PooledTask& a, const PooledTask& b) { return Rank(a) < Rank(b); }
  bool IsFirstInOrder() const;

  // The tasks that were pushed in the order of their ranks, as most are. All others are in `heap_`.
  // A heap for all tasks would be slow when there are many.
  SegmentedQueue<PooledTask> in_order_;
  std::vector<PooledTask> heap_;
  size_t best_effort_size_ = 0;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_QUEUE_H_
