#ifndef BASE_CORE_PORT_RIGHTS_H_
#define BASE_CORE_PORT_RIGHTS_H_

#include <fcntl.h>

#include "base/core/scoped_fd.h"

namespace base {

// Owners of the rights to message ports (platform/ports/message_port.h). A right is a file
// descriptor, and its owner behaves like a `ScopedFD`: -1 means that there is no right, and calling
// `reset` with the descriptor that the object already holds ends the process. The descriptor that
// `get` returns can be polled:
//
// - A receive right is readable while a message is in the queue, and always after the last sender
//   has gone.
// - A send right is writable while there is room in the queue. Once the receiver has gone, `poll`
//   reports POLLHUP, whether or not the caller has asked for that.

// The right to receive the messages of a port. Each port has only one receive right. Closing the
// right destroys the port together with the messages in its queue, and makes the port's name free
// again.
class ScopedMachReceiveRight : private ScopedFD {
 public:
  using ScopedFD::get;
  using ScopedFD::is_valid;
  using ScopedFD::release;
  using ScopedFD::reset;
  using ScopedFD::ScopedFD;
};

// A right to send messages to a port. A port can have any number of send rights.
class ScopedMachSendRight : private ScopedFD {
 public:
  using ScopedFD::get;
  using ScopedFD::is_valid;
  using ScopedFD::release;
  using ScopedFD::reset;
  using ScopedFD::ScopedFD;
};

// Returns another send right to the same port. Returns an empty right if `right` is empty, or if
// the process has no free descriptor.
inline ScopedMachSendRight RetainMachSendRight(const ScopedMachSendRight& right) {
  return ScopedMachSendRight(fcntl(right.get(), F_DUPFD_CLOEXEC, 0));
}

}  // namespace base

#endif  // BASE_CORE_PORT_RIGHTS_H_
