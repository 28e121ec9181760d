#ifndef TESTING_SOCKET_ECHO_H_
#define TESTING_SOCKET_ECHO_H_

#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <vector>

#include "base/core/check.h"
#include "base/core/scoped_fd.h"

// Helps benchmarks that measure messages between processes. Both `StartChild` and `SocketEcho`
// fork, so they must be used before the process starts any threads.
namespace testing {

// Runs `serve` in a child process, which ends when `serve` returns.
inline pid_t StartChild(const std::function<void()>& serve) {
  const pid_t child = fork();
  CHECK(child >= 0);
  if (child > 0) return child;
  serve();
  _exit(0);
}

// Sends messages to a child process and back through a plain socket pair. Benchmarks compare the
// time of other ways to send messages with this one, since hardly any can be faster.
class SocketEcho {
 public:
  explicit SocketEcho(size_t message_size) : message_(message_size) {
    int ends[2];
    CHECK(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) == 0);
    socket_.reset(ends[0]);
    base::ScopedFD other(ends[1]);
    child_ = StartChild([&] {
      socket_ = std::move(other);
      while (Receive()) Send();
    });
  }
  ~SocketEcho() {
    socket_.reset();
    waitpid(child_, nullptr, 0);
  }

  void Exchange(int round_trips) {
    for (int i = 0; i < round_trips; ++i) {
      Send();
      CHECK(Receive());
    }
  }

 private:
  void Send() {
    CHECK(send(socket_.get(), message_.data(), message_.size(), 0) == std::ssize(message_));
  }
  bool Receive() {
    return recv(socket_.get(), message_.data(), message_.size(), 0) == std::ssize(message_);
  }

  std::vector<char> message_;
  base::ScopedFD socket_;
  pid_t child_;
};

}  // namespace testing

#endif  // TESTING_SOCKET_ECHO_H_
