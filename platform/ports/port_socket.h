#ifndef PLATFORM_PORTS_PORT_SOCKET_H_
#define PLATFORM_PORTS_PORT_SOCKET_H_

// What ports with and without names set on the sockets below them.
namespace platform {

// Makes the kernel tell who sent each message. Must come before the first message.
void PrepareToReceive(int socket);

// Makes room for a thousand ordinary messages, or as many as the user may queue, and refuses
// descriptors in the other direction.
void PrepareToSend(int socket);

// Keeps the other side from sending descriptors, where the system can do that. Even those that
// nobody receives are closed with the socket, and closing may take as long as their sender likes.
void RefuseDescriptors(int socket);

}  // namespace platform

#endif  // PLATFORM_PORTS_PORT_SOCKET_H_
