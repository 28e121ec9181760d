// A small message to another process and back, over ports and over a bare socket pair.

#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "base/core/check.h"
#include "platform/ports/message_port.h"
#include "testing/bench.h"

namespace {

constexpr int kRoundTrips = 5000;
constexpr size_t kMessageSize = 64;

// Runs `serve` in a child that ends when `serve` returns.
pid_t StartChild(const std::function<void()>& serve) {
  const pid_t child = fork();
  CHECK(child >= 0);
  if (child > 0) return child;
  serve();
  _exit(0);
}

class PortEcho {
 public:
  PortEcho() {
    base::ScopedMachReceiveRight requests;
    base::ScopedMachSendRight answers;
    CHECK(platform::CreateMachPort(&requests, &to_child_));
    CHECK(platform::CreateMachPort(&from_child_, &answers));
    child_ = StartChild([&] {
      to_child_.reset();
      platform::MachMessage message;
      while (platform::ReceiveMachMessage(requests, &message) == platform::MachResult::kSuccess)
        (void)platform::SendMachMessage(answers, message.id, message.bytes);
    });
  }
  ~PortEcho() {
    to_child_.reset();
    waitpid(child_, nullptr, 0);
  }

  void Exchange() {
    const uint8_t bytes[kMessageSize] = {};
    platform::MachMessage answer;
    for (int i = 0; i < kRoundTrips; ++i) {
      CHECK(platform::SendMachMessage(to_child_, 1, bytes) == platform::MachResult::kSuccess);
      CHECK(platform::ReceiveMachMessage(from_child_, &answer) == platform::MachResult::kSuccess);
      CHECK(answer.bytes.size() == kMessageSize);
    }
  }

 private:
  base::ScopedMachSendRight to_child_;
  base::ScopedMachReceiveRight from_child_;
  pid_t child_;
};

class SocketEcho {
 public:
  SocketEcho() {
    int ends[2];
    CHECK(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) == 0);
    socket_.reset(ends[0]);
    base::ScopedFD other(ends[1]);
    child_ = StartChild([&] {
      socket_.reset();
      char message[kMessageSize];
      while (recv(other.get(), message, sizeof(message), 0) > 0)
        CHECK(send(other.get(), message, sizeof(message), 0) == sizeof(message));
    });
  }
  ~SocketEcho() {
    socket_.reset();
    waitpid(child_, nullptr, 0);
  }

  void Exchange() {
    char message[kMessageSize] = {};
    for (int i = 0; i < kRoundTrips; ++i) {
      CHECK(send(socket_.get(), message, sizeof(message), 0) == sizeof(message));
      CHECK(recv(socket_.get(), message, sizeof(message), 0) == sizeof(message));
    }
  }

 private:
  base::ScopedFD socket_;
  pid_t child_;
};

}  // namespace

int main() {
  PortEcho ports;
  SocketEcho sockets;
  testing::CompareWith(
      "bare socket pair", [&] { ports.Exchange(); }, [&] { sockets.Exchange(); });
}
