#ifndef PLATFORM_PORTS_RESULTS_H_
#define PLATFORM_PORTS_RESULTS_H_

#include <errno.h>
#include <stdint.h>

#include <iosfwd>

namespace platform {

// The result of an operation on a port. A value that has no name here is the `errno` of the system
// call that failed.
enum class [[nodiscard]] MachResult : int32_t{
    kSuccess = 0,
    // The timeout has expired. The port's queue is still full when sending, or still empty when
    // receiving.
    kTimedOut = EAGAIN,
    // When sending: the receiver is gone. When receiving: the queue is empty and all senders are
    // gone.
    kPeerGone = EPIPE,
    // The message is larger than allowed.
    kTooLarge = EMSGSIZE,
    // What arrived isn't a valid message, or some of its handles were lost, for example because
    // this process may not open more file descriptors.
    kMalformed = EBADMSG,
};

// The result of an operation on the name of a port. A value that has no name here is an `errno`.
enum class [[nodiscard]] BootstrapResult : int32_t{
    kSuccess = 0,
    // Another port has the name.
    kNameInUse = 1100,
    // No port has the name.
    kUnknownName = 1102,
};

// These operators write the description and the number, for example "Unknown name (1102)".
std::ostream& operator<<(std::ostream& out, MachResult result);
std::ostream& operator<<(std::ostream& out, BootstrapResult result);

}  // namespace platform

#endif  // PLATFORM_PORTS_RESULTS_H_
