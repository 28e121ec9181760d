#ifndef PLATFORM_PORTS_UNTRUSTED_PEER_PORT_H_
#define PLATFORM_PORTS_UNTRUSTED_PEER_PORT_H_

#include <sys/types.h>

#include "base/core/port_rights.h"
#include "base/core/scoped_fd.h"

// Ports to which untrusted users send.
//
// An untrusted user can send an open file from a FUSE file system, which a program of this user
// serves. To close such a file, the kernel waits for that program, if need be for ever, and not
// even SIGKILL ends the wait. This happens even if the message with the file was never received:
// closing the socket closes the file too. The blocked thread keeps the process's table of file
// descriptors alive. So the port names and file locks of the process would stay in use, even after
// the process was killed.
//
// To prevent this, each port for an untrusted user has a thread with its own table of descriptors
// (base/core/descriptor_table.h). This thread receives what the user sends. When the thread ends,
// the kernel closes everything in the thread's table. If that blocks for ever, only this thread
// hangs, and it keeps neither the process's memory nor its port names and file locks in use.
//
// All other threads must never close the last copy of a socket to which an untrusted user can send
// files. `CloseOnOwnThread` closes such sockets for them.
namespace platform {

// Returns whether a process with the effective user `user` is untrusted: `user` is neither root nor
// the effective user of this process.
bool IsUntrustedUser(uid_t user);

// Creates a port for messages from an untrusted client. `caller` is the right with which the server
// sends to that client (`BootstrapClient::answer_to`). The server has to send `send` to the client,
// and then receives the client's messages from `receive`.
//
// A new thread of this process receives the messages first, and passes them on to `receive`:
//
// - If a process other than the client sends a message, the port ends: receiving returns
//   `kPeerGone`.
// - A message can have at most 252 handles, and all of them must be memory files. Otherwise,
//   receiving returns `kMalformed`, and then the port ends.
// - `MachMessage::sender` is always this process.
//
// Blocks until the new thread has started. Returns false and creates nothing if the process has no
// free descriptors, or the kernel can't start a thread.
[[nodiscard]] bool CreateMachPortForUntrustedPeer(const base::ScopedMachSendRight& caller,
                                                  base::ScopedMachReceiveRight* receive,
                                                  base::ScopedMachSendRight* send);

// Returns whether `BootstrapAccept` has to refuse an untrusted user, for one of these reasons:
//
// - For seconds, the kernel has been trying to close a file that the user has sent, and the user's
//   FUSE program doesn't answer.
// - Too many ports of this user, or of all untrusted users together, are being closed.
bool HoldsUpClosing(uid_t untrusted_peer);

// Closes a socket to which an untrusted user has sent something. Closing it on the calling thread
// could block for ever, so the sockets are collected, and a thread with its own table of
// descriptors closes 64 of them at a time. When the process ends, the kernel closes those that are
// left, after the process's port names and file locks have become free.
void CloseOnOwnThread(base::ScopedFD socket);

}  // namespace platform

#endif  // PLATFORM_PORTS_UNTRUSTED_PEER_PORT_H_
