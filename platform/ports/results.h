#ifndef PLATFORM_PORTS_RESULTS_H_
#define PLATFORM_PORTS_RESULTS_H_

#include <errno.h>
#include <stdint.h>

#include <iosfwd>

namespace platform {

// What port operations answer. Any value without a name here is the errno of the system call
// that failed.
enum class [[nodiscard]] MachResult : int32_t{
    kSuccess = 0,
    // The time given is up: the port's queue is still full, or still empty.
    kTimedOut = EAGAIN,
    // Sending: the receiver is gone. Receiving: the queue is empty and no sender is left.
    kPeerGone = EPIPE,
    // The message is larger than allowed.
    kTooLarge = EMSGSIZE,
    // What arrived is no message of this system, or lost handles on its way.
    kMalformed = EBADMSG,
};

// What operations on names answer, with errno values beside the named ones here too.
enum class [[nodiscard]] BootstrapResult : int32_t{
    kSuccess = 0,
    // Another port has the name.
    kNameInUse = 1100,
    // No port has the name.
    kUnknownName = 1102,
};

// For log records: the description and the number, as in "Unknown name (1102)".
std::ostream& operator<<(std::ostream& out, MachResult result);
std::ostream& operator<<(std::ostream& out, BootstrapResult result);

}  // namespace platform

#endif  // PLATFORM_PORTS_RESULTS_H_
