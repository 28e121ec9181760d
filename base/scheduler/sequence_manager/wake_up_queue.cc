/*
 * Keeps the wake-ups of the task queues sorted by their latest allowed time and passes changes of
 * the first one to the manager. When time has come, the queues at the front are told to move their
 * tasks, and they then set their next wake-up here again.
 */
#include "base/scheduler/sequence_manager/wake_up_queue.h"

#include "base/scheduler/sequence_manager/sequence_manager_impl.h"
#include "base/scheduler/sequence_manager/task_queue_impl.h"

namespace base::sequence_manager {

std::optional<WakeUp> WakeUpQueue::GetNextDelayedWakeUp() const {
  if (empty()) return std::nullopt;
  return wake_ups_.begin()->second.wake_up;
}

void WakeUpQueue::SetNextWakeUpForQueue(TaskQueueImpl* queue, LazyNow& lazy_now,
                                        std::optional<WakeUp> wake_up) {
  std::optional<WakeUps::iterator>& position = queue->position_in_wake_up_queue();
  if (position ? (*position)->second.wake_up == wake_up : !wake_up) return;
  // Copied before the erase, to detect a change at the front. With latest times 10 and 20, moving
  // the 20 to 15 leaves the front alone, so the manager isn't told.
  const std::optional<WakeUp> previous_next = GetNextDelayedWakeUp();
  if (position) wake_ups_.erase(*position);
  position.reset();
  // Iterators of a multimap stay valid when other elements change, so each queue can keep its own
  // position.
  if (wake_up) position = wake_ups_.insert({wake_up->latest_time(), {*wake_up, queue}});

  const std::optional<WakeUp> next = GetNextDelayedWakeUp();
  if (manager_ && next != previous_next) manager_->SetNextWakeUp(lazy_now, next);
}

bool WakeUpQueue::IsNextDue(LazyNow& lazy_now) const {
  return !empty() && wake_ups_.begin()->second.wake_up.earliest_time() <= lazy_now.Now();
}

void WakeUpQueue::MoveReadyDelayedTasksToWorkQueues(LazyNow& lazy_now, uint64_t enqueue_order) {
  if (!IsNextDue(lazy_now)) return;
  while (IsNextDue(lazy_now)) first_queue()->OnWakeUp(lazy_now, enqueue_order);

  // Time has passed, so the throttler of the next queue may now allow a different wake-up than
  // before. Ask the throttler again.
  const TaskQueueImpl* updated = nullptr;
  // Ends when the queue that was just updated is still the first.
  while (!empty() && first_queue() != updated) {
    updated = first_queue();
    first_queue()->UpdateWakeUp(lazy_now);
  }
}

void WakeUpQueue::RemoveAllCancelledDelayedTasksFromFront(LazyNow& lazy_now) {
  while (!empty() && first_queue()->RemoveAllCancelledDelayedTasksFromFront(lazy_now)) {
  }
}

}  // namespace base::sequence_manager
