#ifndef BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_QUEUE_H_
#define BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_QUEUE_H_

#include <stddef.h>
#include <stdint.h>

#include <optional>
#include <vector>

#include "base/containers/segmented_queue.h"
#include "base/scheduler/thread_pool/pooled_task.h"

namespace base {

// Tasks that wait for a thread. The most important go first, among these the ones whose work has
// the fewest threads, and then the ones that were posted first.
class PooledTaskQueue {
 public:
  bool empty() const { return size() == 0; }
  size_t size() const { return in_order_.size() + heap_.size(); }
  size_t best_effort_size() const { return best_effort_size_; }
  // That of the next task. None is less than any.
  std::optional<ThreadType> top_priority() const;
  // The task with the greater rank goes first. 0 without a task.
  uint64_t top_rank() const { return empty() ? 0 : Rank(top()); }

  void Push(PooledTask&& task);
  // The queue must not be empty.
  const PooledTask& top() const { return IsFirstInOrder() ? in_order_.front() : heap_.front(); }
  PooledTask Pop();

  // The task of `sequence` that waits here, if any.
  PooledTask Remove(const PooledSequencedTaskRunner& sequence);

 private:
  static uint64_t Rank(const PooledTask& task);
  static bool GoesAfter(const PooledTask& a, const PooledTask& b) { return Rank(a) < Rank(b); }
  bool IsFirstInOrder() const;

  // Most tasks come in the order in which they go. These are here; a heap alone would be slow when
  // it is large.
  SegmentedQueue<PooledTask> in_order_;
  std::vector<PooledTask> heap_;
  size_t best_effort_size_ = 0;
};

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_POOLED_TASK_QUEUE_H_
