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

// Knows when each task queue next has delayed work, and hands the queues that are due to the
// manager's selection. Used on the manager's thread.
class WakeUpQueue {
 public:
  struct ScheduledWakeUp {
    WakeUp wake_up;
    TaskQueueImpl* queue;
  };
  // A wake-up can wait until its latest time, so the one whose latest time comes first decides.
  using WakeUps = std::multimap<TimeTicks, ScheduledWakeUp>;

  // `manager` is told whenever the next wake-up has changed. Without one nobody is woken.
  WakeUpQueue(const char* name, SequenceManagerImpl* manager) : name_(name), manager_(manager) {}

  const char* name() const { return name_; }
  size_t size() const { return wake_ups_.size(); }
  bool empty() const { return wake_ups_.empty(); }
  std::optional<WakeUp> GetNextDelayedWakeUp() const;

  // Replaces the wake-up of a queue by another one or by none.
  void SetNextWakeUpForQueue(TaskQueueImpl* queue, LazyNow& lazy_now,
                             std::optional<WakeUp> wake_up);

  // Has the queues whose time has come move their tasks on, all with the same order.
  void MoveReadyDelayedTasksToWorkQueues(LazyNow& lazy_now, uint64_t enqueue_order);

  // So that nobody wakes up for a task that was cancelled.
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
