#include "platform/ports/port_socket.h"

#include <sys/socket.h>

#include "base/core/check.h"

namespace platform {

void PrepareToReceive(int socket) {
  constexpr int kOn = 1;
  CHECK(setsockopt(socket, SOL_SOCKET, SO_PASSCRED, &kOn, sizeof(kOn)) == 0);
}

void PrepareToSend(int socket) {
  // This is enough for a thousand messages of 4 KiB. The kernel counts 8 KiB for each of them, but
  // doubles the size that is set here.
  constexpr int kBufferSize = 4 << 20;
  if (setsockopt(socket, SOL_SOCKET, SO_SNDBUFFORCE, &kBufferSize, sizeof(kBufferSize)) != 0)
    CHECK(setsockopt(socket, SOL_SOCKET, SO_SNDBUF, &kBufferSize, sizeof(kBufferSize)) == 0);
  CHECK(shutdown(socket, SHUT_RD) == 0);
}

AuditToken GetPeer(int socket) {
  ucred identity;
  socklen_t size = sizeof(identity);
  CHECK(getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &identity, &size) == 0);
  return AuditToken(identity.pid, identity.uid, identity.gid);
}

}  // namespace platform
