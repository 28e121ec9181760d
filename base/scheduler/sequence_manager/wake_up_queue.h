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

// Stores the next wake-up of each task queue. When a wake-up is due, tells the task queue to move
// its delayed tasks to its work queue. Only used on the sequence manager's thread.
class WakeUpQueue {
 public:
  struct ScheduledWakeUp {
    WakeUp wake_up;
    TaskQueueImpl* queue;
  };
  // The key is the latest time at which the thread may wake up for the queue. So the first element
  // determines when the thread has to wake up.
  using WakeUps = std::multimap<TimeTicks, ScheduledWakeUp>;

  // The new object tells `manager` whenever the next wake-up changes, so that the thread wakes up
  // in time. If `manager` is null, the thread never wakes up for the task queues that use this
  // object.
  WakeUpQueue(const char* name, SequenceManagerImpl* manager) : name_(name), manager_(manager) {}

  const char* name() const { return name_; }
  size_t size() const { return wake_ups_.size(); }
  bool empty() const { return wake_ups_.empty(); }
  std::optional<WakeUp> GetNextDelayedWakeUp() const;

  // Replaces the wake-up of `queue`, or removes it if `wake_up` is std::nullopt.
  void SetNextWakeUpForQueue(TaskQueueImpl* queue, LazyNow& lazy_now,
                             std::optional<WakeUp> wake_up);

  // Tells all task queues whose wake-up is due to move their delayed tasks to their work queues.
  // All of these tasks get the same `enqueue_order`.
  void MoveReadyDelayedTasksToWorkQueues(LazyNow& lazy_now, uint64_t enqueue_order);

  // If the next delayed tasks were cancelled, removes them. Otherwise the thread would wake up for
  // nothing.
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
