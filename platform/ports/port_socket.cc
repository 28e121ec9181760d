#include "platform/ports/port_socket.h"

#include <sys/socket.h>

#include "base/core/check.h"

namespace platform {

void PrepareToReceive(int socket) {
  constexpr int kOn = 1;
  CHECK(setsockopt(socket, SOL_SOCKET, SO_PASSCRED, &kOn, sizeof(kOn)) == 0);
}

void PrepareToSend(int socket) {
  // A message of a page takes twice that, and the kernel doubles the number given.
  constexpr int kBufferSize = 4 << 20;
  if (setsockopt(socket, SOL_SOCKET, SO_SNDBUFFORCE, &kBufferSize, sizeof(kBufferSize)) != 0)
    CHECK(setsockopt(socket, SOL_SOCKET, SO_SNDBUF, &kBufferSize, sizeof(kBufferSize)) == 0);
  RefuseDescriptors(socket);
}

void RefuseDescriptors(int socket) {
  // Linux 6.16 and later; the C library doesn't name it yet.
  constexpr int kPassRights = 83, kOff = 0;
  (void)setsockopt(socket, SOL_SOCKET, kPassRights, &kOff, sizeof(kOff));
}

}  // namespace platform
