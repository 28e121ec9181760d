#ifndef BASE_CORE_PORT_RIGHTS_H_
#define BASE_CORE_PORT_RIGHTS_H_

#include <fcntl.h>

#include "base/core/scoped_fd.h"

namespace base {

// Owners of the rights to message ports, which platform/ports makes and uses. A right is one
// descriptor and behaves like a ScopedFD: -1 means none, resetting to the descriptor already held
// ends the process. `get()` can be polled:
//
// - a receive right is readable while a message is queued, and for ever once no sender is left;
// - a send right is writable while there is room in the queue, and hangs up (POLLHUP, which needs
//   no asking) when the receiver is gone.

// The one right to receive a port's messages. Releasing it destroys the port with all messages
// still queued, and frees its name.
class ScopedMachReceiveRight : private ScopedFD {
 public:
  using ScopedFD::get;
  using ScopedFD::is_valid;
  using ScopedFD::release;
  using ScopedFD::reset;
  using ScopedFD::ScopedFD;
};

// One of any number of rights to send to a port.
class ScopedMachSendRight : private ScopedFD {
 public:
  using ScopedFD::get;
  using ScopedFD::is_valid;
  using ScopedFD::release;
  using ScopedFD::reset;
  using ScopedFD::ScopedFD;
};

// A further send right to the same port; none when `right` is none or no descriptor is free.
inline ScopedMachSendRight RetainMachSendRight(const ScopedMachSendRight& right) {
  return ScopedMachSendRight(fcntl(right.get(), F_DUPFD_CLOEXEC, 0));
}

}  // namespace base

#endif  // BASE_CORE_PORT_RIGHTS_H_
