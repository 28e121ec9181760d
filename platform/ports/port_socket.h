#ifndef PLATFORM_PORTS_PORT_SOCKET_H_
#define PLATFORM_PORTS_PORT_SOCKET_H_

#include "platform/ports/audit_token.h"

// Sets up the sockets that implement ports, both those with names and those without.
namespace platform {

// Makes the kernel report the sender of each message. Must be called before the first message is
// sent.
void PrepareToReceive(int socket);

// Makes room in the queue for a thousand ordinary messages, or for as many as the kernel allows an
// unprivileged user.
//
// Also makes sure that the receiver can't send anything back. If it sent files, this process would
// have to close them together with the socket, and closing a file can block for as long as the
// file's owner wants.
void PrepareToSend(int socket);

// Returns the identity that the process at the other end had when it connected.
AuditToken GetPeer(int socket);

}  // namespace platform

#endif  // PLATFORM_PORTS_PORT_SOCKET_H_
