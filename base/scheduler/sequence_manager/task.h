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

// The order in which the tasks of a manager run, if their queues and priorities allow it. Also
// says where a fence stands: it blocks the tasks that are not before it.
struct TaskOrder {
  // Immediate tasks have different ones. Delayed tasks that became due at the same time share one.
  uint64_t enqueue_order = 0;
  // Null for immediate tasks.
  TimeTicks latest_delayed_run_time = TimeTicks();
  int32_t sequence_num = 0;

  friend std::weak_ordering operator<=>(const TaskOrder& a, const TaskOrder& b) {
    if (const auto order = a.enqueue_order <=> b.enqueue_order; order != 0) return order;
    if (const auto order = a.latest_delayed_run_time <=> b.latest_delayed_run_time; order != 0)
      return order;
    // Sequence numbers wrap around.
    return static_cast<int32_t>(uint32_t(a.sequence_num) - uint32_t(b.sequence_num)) <=> 0;
  }
};

// A fence in front of all tasks: their enqueue orders start behind it.
inline constexpr TaskOrder kBlockingFence = {.enqueue_order = 1};
inline constexpr uint64_t kFirstEnqueueOrder = 2;

// What a cancelable task shares with the handle that can cancel it.
class TaskCancellation : public RefCountedThreadSafe<TaskCancellation> {
 public:
  // Either the task runs or it is cancelled: whoever comes second gets false. From any thread.
  bool Finish() { return !finished_.exchange(true, std::memory_order_acq_rel); }
  bool finished() const { return finished_.load(std::memory_order_acquire); }

  // For the handle: whether the task still waits. It may also have been dropped.
  bool IsTaskPending() const { return !finished() && !HasOneRef(); }

  // Where the task waits for its time to come. Used on the queue's thread.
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

  // Whether it would do nothing.
  bool IsCancelled() const {
    return (cancellation && cancellation->finished()) || task.IsCancelled();
  }

  // Whether it may run inside a run loop that another task started.
  bool nestable = true;
  // That of the runner which it was posted to.
  uint8_t task_type = 0;
  // 0 while a delayed task is not due yet.
  uint64_t enqueue_order = 0;
  // Null for tasks that nobody can cancel.
  scoped_refptr<TaskCancellation> cancellation;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_H_
