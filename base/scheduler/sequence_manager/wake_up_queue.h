#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_WAKE_UP_QUEUE_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_WAKE_UP_QUEUE_H_

#include <stddef.h>
#include <stdint.h>

#include <map>
#include <optional>

#include "base/core/raw_ptr.h"
#include "base/core/time_ticks.h"
#include "base/scheduler/sequence_manager/lazy_now.h"
#include "base/scheduler/sequence_manager/wake_up.h"

namespace base::sequence_manager {

class SequenceManagerImpl;
class TaskQueueImpl;

// Knows the next wake-up of each task queue. When it is due, lets the queue move its delayed tasks
// to its work queue. Used on the sequence manager's thread.
class WakeUpQueue {
 public:
  struct ScheduledWakeUp {
    WakeUp wake_up;
    TaskQueueImpl* queue;
  };
  // Sorted by the latest time at which the thread may wake up. So the first element decides when it
  // does.
  using WakeUps = std::multimap<TimeTicks, ScheduledWakeUp>;

  // Tells `manager` when the next wake-up has changed. If `manager` is null, these wake-ups never
  // wake the thread.
  WakeUpQueue(const char* name, SequenceManagerImpl* manager) : name_(name), manager_(manager) {}

  const char* name() const { return name_; }
  size_t size() const { return wake_ups_.size(); }
  bool empty() const { return wake_ups_.empty(); }
  std::optional<WakeUp> GetNextDelayedWakeUp() const;

  // Replaces the wake-up of `queue`, or removes it if `wake_up` is std::nullopt.
  void SetNextWakeUpForQueue(TaskQueueImpl* queue, LazyNow& lazy_now,
                             std::optional<WakeUp> wake_up);

  // Lets all queues whose wake-up is due move their delayed tasks to their work queues. These tasks
  // all get the same `enqueue_order`.
  void MoveReadyDelayedTasksToWorkQueues(LazyNow& lazy_now, uint64_t enqueue_order);

  // Removes the next delayed tasks if they were cancelled, so that the thread doesn't wake up for
  // them.
  void RemoveAllCancelledDelayedTasksFromFront(LazyNow& lazy_now);

 private:
  TaskQueueImpl* first_queue() const { return wake_ups_.begin()->second.queue; }
  bool IsNextDue(LazyNow& lazy_now) const;

  const char* const name_;
  const raw_ptr<SequenceManagerImpl> manager_;
  WakeUps wake_ups_;
};

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_WAKE_UP_QUEUE_H_
