// Measures how long it takes to send a small message to another process and to receive its answer,
// over ports and over a plain socket pair.

#include <sys/wait.h>
#include <unistd.h>

#include "base/core/check.h"
#include "platform/ports/message_port.h"
#include "testing/bench.h"
#include "testing/socket_echo.h"

namespace {

constexpr int kRoundTrips = 5000;
constexpr size_t kMessageSize = 64;

class PortEcho {
 public:
  // `requests` and `answers` close in this process when the constructor returns. Only the child
  // then holds a right to answer, so if it dies, `Exchange` fails a CHECK instead of waiting for
  // ever.
  PortEcho() {
    base::ScopedMachReceiveRight requests;
    base::ScopedMachSendRight answers;
    CHECK(platform::CreateMachPort(&requests, &to_child_));
    CHECK(platform::CreateMachPort(&from_child_, &answers));
    child_ = testing::StartChild([&] {
      // The child has its own copy of this send right. While it stays open, the child is a sender
      // to itself, and the loop below would never see `kPeerGone`.
      to_child_.reset();
      platform::MachMessage message;
      while (platform::ReceiveMachMessage(requests, &message) == platform::MachResult::kSuccess)
        (void)platform::SendMachMessage(answers, message.id, message.bytes);
    });
  }
  ~PortEcho() {
    // Must come before `waitpid`: closing this right ends the child's loop, and otherwise both
    // processes would wait for each other.
    to_child_.reset();
    waitpid(child_, nullptr, 0);
  }

  void Exchange() {
    const uint8_t bytes[kMessageSize] = {};
    platform::MachMessage answer;
    // Each answer is awaited before the next request, so the queues never fill and the time
    // measured is pure latency.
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

}  // namespace

int main() {
  PortEcho ports;
  testing::SocketEcho sockets(kMessageSize);
  testing::CompareWith(
      "bare socket pair", [&] { ports.Exchange(); }, [&] { sockets.Exchange(kRoundTrips); });
}
