#ifndef BASE_SYNCHRONIZATION_WAIT_UNTIL_READABLE_H_
#define BASE_SYNCHRONIZATION_WAIT_UNTIL_READABLE_H_

#include <poll.h>

#include <span>

#include "base/core/time_delta.h"

namespace base {

// Waits until at least one of the descriptors has an event and fills in which ones, whatever
// signals arrive. False when none had one at the deadline, which is a time of CLOCK_MONOTONIC; one
// that has passed asks without waiting. Descriptors that can't be polled end the process.
bool WaitUntilReadable(std::span<pollfd> fds, TimeDelta deadline);

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_WAIT_UNTIL_READABLE_H_
