#ifndef BASE_SCHEDULER_SEQUENCE_MANAGER_QUEUE_NAME_H_
#define BASE_SCHEDULER_SEQUENCE_MANAGER_QUEUE_NAME_H_

#include <stdint.h>

namespace base::sequence_manager {

// The name of a task queue in traces. The values are numbers of the trace protocol, which has more
// names than are listed here.
enum class QueueName : uint32_t { kUnknown = 0, kDefault = 1, kTest = 4 };

// Returns the text for `name` in the trace protocol. The text exists until the process ends.
const char* QueueNameToString(QueueName name);

}  // namespace base::sequence_manager

#endif  // BASE_SCHEDULER_SEQUENCE_MANAGER_QUEUE_NAME_H_
