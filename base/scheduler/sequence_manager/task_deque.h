#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_DEQUE_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_DEQUE_H_

#include "base/containers/segmented_queue.h"
#include "base/scheduler/sequence_manager/task.h"

namespace base::sequence_manager {

// Tasks in order, for handing over from thread to thread: one fills a deque while the other empties
// a second one, and then they swap.
using TaskDeque = SegmentedQueue<Task>;

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_DEQUE_H_
