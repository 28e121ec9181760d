#ifndef BASE_SYNCHRONIZATION_WAIT_UNTIL_READABLE_H_
#define BASE_SYNCHRONIZATION_WAIT_UNTIL_READABLE_H_

#include <poll.h>

#include <span>

#include "base/core/time_delta.h"

namespace base {

// Calls ppoll() until at least one of the descriptors has an event, and fills in `revents` of each.
// If a signal interrupts ppoll(), continues to wait. Ends the process if ppoll() fails for another
// reason.
//
// Returns false if no descriptor has an event at `deadline`, a time of CLOCK_MONOTONIC. If that
// time has already passed, only checks the descriptors and doesn't wait.
bool WaitUntilReadable(std::span<pollfd> fds, TimeDelta deadline);

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_WAIT_UNTIL_READABLE_H_
