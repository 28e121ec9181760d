#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_DEQUE_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_DEQUE_H_

#include "base/containers/segmented_queue.h"
#include "base/scheduler/sequence_manager/task.h"

namespace base::sequence_manager {

// A list of tasks. Two such lists pass tasks from one thread to another: one thread fills the first
// list while the other thread empties the second one, and then the two are swapped.
using TaskDeque = SegmentedQueue<Task>;

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_TASK_DEQUE_H_
