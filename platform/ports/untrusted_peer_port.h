#ifndef PLATFORM_PORTS_UNTRUSTED_PEER_PORT_H_
#define PLATFORM_PORTS_UNTRUSTED_PEER_PORT_H_

#include <sys/types.h>

#include "base/core/port_rights.h"
#include "base/core/scoped_fd.h"

// Ports to which untrusted users send.
//
// An untrusted user can send an open file from a file system that the user's own program serves. To
// close such a file, the kernel waits for that program, if need be for ever, and not even SIGKILL
// ends the wait. That happens whether the file was received or is still in the queue of a socket
// that is closed. The blocked thread keeps the process's table of file descriptors alive. So the
// names and locks of the process would stay in use, even after the process was killed.
//
// So until the process ends, its table never contains the last copy of a socket in which an
// untrusted user can leave a file. Instead, each port has a thread with its own table of
// descriptors (base/core/descriptor_table.h). That thread receives what the user sends, and the
// kernel closes everything in its table when the thread ends. If a file never closes, only this one
// thread remains of the process, without the process's memory.
namespace platform {

// Returns whether a process with the effective user `user` is untrusted: `user` is neither root nor
// the effective user of this process.
bool IsUntrustedUser(uid_t user);

// Creates a port for messages from an untrusted client. `caller` is the `answer_to` of that client,
// from `BootstrapAccept`. The server has to send `send` to the client, and then receives the
// client's messages from `receive`.
//
// - If another process than the client sends a message, the port ends: receiving returns
//   `kPeerGone`.
// - Handles must be memory files. A message with another handle arrives without it, so receiving
//   returns `kMalformed`. Then the port ends.
// - `MachMessage::sender` is always this process, because a thread of this process passes the
//   messages on.
//
// Blocks until that thread has started. Returns false and creates nothing if the process has no
// free descriptors, or the kernel can't start a thread.
[[nodiscard]] bool CreateMachPortForUntrustedPeer(const base::ScopedMachSendRight& caller,
                                                  base::ScopedMachReceiveRight* receive,
                                                  base::ScopedMachSendRight* send);

// Returns whether `BootstrapAccept` has to refuse an untrusted user. That is the case if the kernel
// has tried for seconds to close something that the user has sent. It is also the case while too
// many ports of this user, or of all untrusted users together, are being closed.
bool HoldsUpClosing(uid_t untrusted_peer);

// Closes a socket in which an untrusted user has left something. The socket may stay open for a
// while: a thread with its own table of descriptors closes many sockets at a time. The remaining
// ones are closed when the process ends, after its names and locks have become free.
void CloseOnOwnThread(base::ScopedFD socket);

}  // namespace platform

#endif  // PLATFORM_PORTS_UNTRUSTED_PEER_PORT_H_
