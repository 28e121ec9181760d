#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_H_

#include <stdint.h>

#include <atomic>
#include <compare>
#include <utility>

#include "base/core/time_ticks.h"
#include "base/memory/ref_counted.h"
#include "base/task/pending_task.h"

namespace base::sequence_manager {

// The position of a task in the order in which a sequence manager runs its tasks. The priorities of
// the queues can change this order.
//
// A queue can have a fence, which also has a position. All tasks of the queue from this position on
// must wait until the fence is removed.
struct TaskOrder {
  // Each immediate task has a different number. Delayed tasks that became due at the same time have
  // the same number.
  uint64_t enqueue_order = 0;
  // Null for immediate tasks.
  TimeTicks latest_delayed_run_time = TimeTicks();
  int32_t sequence_num = 0;

  friend std::weak_ordering operator<=>(const TaskOrder& a, const TaskOrder& b) {
    if (const auto order = a.enqueue_order <=> b.enqueue_order; order != 0) return order;
    if (const auto order = a.latest_delayed_run_time <=> b.latest_delayed_run_time; order != 0)
      return order;
    // Sequence numbers overflow after a while. So they are compared by the sign of their
    // difference.
    return static_cast<int32_t>(uint32_t(a.sequence_num) - uint32_t(b.sequence_num)) <=> 0;
  }
};

// A fence at this position holds back all tasks, because the first task has the `enqueue_order`
// `kFirstEnqueueOrder`.
inline constexpr TaskOrder kBlockingFence = {.enqueue_order = 1};
inline constexpr uint64_t kFirstEnqueueOrder = 2;

// Shared by a cancelable task and the handle that can cancel it.
class TaskCancellation : public RefCountedThreadSafe<TaskCancellation> {
 public:
  // Must be called before the task runs, and also to cancel it. Returns true only for the first
  // call. So a task that was cancelled can't run, and a task that runs can't be cancelled any more.
  // Thread-safe.
  bool Finish() { return !finished_.exchange(true, std::memory_order_acq_rel); }
  bool finished() const { return finished_.load(std::memory_order_acquire); }

  // Called by the handle. Returns whether the task is still waiting to run. If the task was
  // destroyed without running, the handle has the only reference to this object.
  bool IsTaskPending() const { return !finished() && !HasOneRef(); }

  // The position of the task among the delayed tasks of its queue. Only used on the queue's thread.
  TaskOrder delayed_order;

 private:
  friend class RefCountedThreadSafe<TaskCancellation>;
  ~TaskCancellation() = default;

  std::atomic<bool> finished_ = false;
};

// A task in one of the queues of a sequence manager.
struct Task : PendingTask {
  using PendingTask::PendingTask;

  TaskOrder order() const { return {enqueue_order, latest_delayed_run_time(), sequence_num}; }

  // Returns whether the task was cancelled, so that running it would have no effect.
  bool IsCancelled() const {
    return (cancellation && cancellation->finished()) || task.IsCancelled();
  }

  // Whether the task may run in a nested run loop, that is, while another task is running a loop.
  bool nestable = true;
  // The type of the task runner to which the task was posted (see `TaskQueue::CreateTaskRunner`).
  uint8_t task_type = 0;
  // 0 for a delayed task that isn't due yet.
  uint64_t enqueue_order = 0;
  // Null if no handle can cancel the task.
  scoped_refptr<TaskCancellation> cancellation;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_H_
