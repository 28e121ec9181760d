#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_QUEUE_NAME_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_QUEUE_NAME_H_

#include <stdint.h>

namespace base::sequence_manager {

// Names a task queue in traces, by a number of the trace protocol. That has more of them than are
// spelled out here.
enum class QueueName : uint32_t { kUnknown = 0, kDefault = 1, kTest = 4 };

// The protocol's text for it, which lives for ever.
const char* QueueNameToString(QueueName name);

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_QUEUE_NAME_H_
