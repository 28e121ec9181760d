#ifndef PLATFORM_PORTS_PORT_SOCKET_H_
#define PLATFORM_PORTS_PORT_SOCKET_H_

#include "platform/ports/audit_token.h"

// What ports with and without names set on the sockets below them.
namespace platform {

// Makes the kernel tell who sent each message. Must come before the first message.
void PrepareToReceive(int socket);

// Makes room for a thousand ordinary messages, or as many as the user may queue, and closes the
// other direction: what the receiver put there would be closed with this socket, and that can take
// as long as the receiver likes.
void PrepareToSend(int socket);

// Who has made the other end of the connection.
AuditToken GetPeer(int socket);

}  // namespace platform

#endif  // PLATFORM_PORTS_PORT_SOCKET_H_
