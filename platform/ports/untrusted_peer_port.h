#ifndef PLATFORM_PORTS_UNTRUSTED_PEER_PORT_H_
#define PLATFORM_PORTS_UNTRUSTED_PEER_PORT_H_

#include <sys/types.h>

#include "base/core/port_rights.h"
#include "base/core/scoped_fd.h"

// Ports to which other users send.
//
// Closing what another user has opened can take for ever: a file on that user's own file system
// waits for them, and no signal ends that. It makes no difference whether the file was ever taken
// out of the socket in which it came. The process's table of descriptors would live as long as the
// thread that is stuck, and with it the names and locks of the process, even after SIGKILL.
//
// So this table never has the last copy of a socket in which an untrusted peer can leave something,
// until the process ends. A thread with a table of its own receives what is sent, and closes it by
// ending. So for a file that never closes, only that thread stays of a process, without its memory.
namespace platform {

// Whether a process with this effective user is neither root's nor the same user's as this one.
bool IsUntrustedUser(uid_t user);

// Makes a port for messages from the process that is answered over `caller`, which came from
// `BootstrapAccept`. It is to get `send`. Messages of other processes end the port, as the end of
// all senders does, and so do handles that aren't memory files; those are missing in the last
// message. Messages say that they are from this process.
//
// Waits for a thread to start. False, with nothing made, when the system has no room for it.
[[nodiscard]] bool CreateMachPortForUntrustedPeer(const base::ScopedMachSendRight& caller,
                                                  base::ScopedMachReceiveRight* receive,
                                                  base::ScopedMachSendRight* send);

// Whether something that this untrusted peer has sent can't be closed, or too much of all untrusted
// peers'. `BootstrapAccept` then refuses them.
bool HoldsUpClosing(uid_t untrusted_peer);

// Closes a socket in which another user has left something, sooner or later: a thread does that for
// many at a time, or else the end of the process, once its names and locks are free.
void CloseOnOwnThread(base::ScopedFD socket);

}  // namespace platform

#endif  // PLATFORM_PORTS_UNTRUSTED_PEER_PORT_H_
