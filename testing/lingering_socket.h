#ifndef TESTING_LINGERING_SOCKET_H_
#define TESTING_LINGERING_SOCKET_H_

#include <arpa/inet.h>
#include <sys/socket.h>

#include "base/core/check.h"
#include "base/core/scoped_fd.h"

namespace testing {

// What a hostile user sends: whoever closes the last copy of `socket` waits for an hour, or until
// this object goes.
struct LingeringSocket {
  LingeringSocket()
      : socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
        deaf_peer(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof(address);
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    CHECK(bind(deaf_peer.get(), any, size) == 0 && listen(deaf_peer.get(), 1) == 0);
    CHECK(getsockname(deaf_peer.get(), any, &size) == 0 && connect(socket.get(), any, size) == 0);
    static constexpr char kUnread[1 << 16] = {};
    while (send(socket.get(), kUnread, sizeof(kUnread), MSG_DONTWAIT) > 0) {
    }
    constexpr linger kAnHour = {.l_onoff = 1, .l_linger = 3600};
    CHECK(setsockopt(socket.get(), SOL_SOCKET, SO_LINGER, &kAnHour, sizeof(kAnHour)) == 0);
  }

  base::ScopedFD socket;
  base::ScopedFD deaf_peer;
};

}  // namespace testing

#endif  // TESTING_LINGERING_SOCKET_H_
