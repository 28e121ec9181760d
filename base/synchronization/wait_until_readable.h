#ifndef BASE_SYNCHRONIZATION_WAIT_UNTIL_READABLE_H_
#define BASE_SYNCHRONIZATION_WAIT_UNTIL_READABLE_H_

#include <poll.h>

#include <span>

#include "base/core/time_delta.h"

namespace base {

// Calls ppoll() until at least one of the descriptors has an event, and fills in their `revents`.
// Goes on waiting if a signal arrives. Returns false if it times out: `deadline` is a time of
// CLOCK_MONOTONIC, and if it has passed, the function doesn't wait. Ends the process if ppoll()
// fails.
bool WaitUntilReadable(std::span<pollfd> fds, TimeDelta deadline);

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_WAIT_UNTIL_READABLE_H_
