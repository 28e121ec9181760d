// Measures how long 100 bytes take from the main thread of one process to the main thread of
// another and back: over a message pipe, and over a bare socket pair.

#include <sys/wait.h>
#include <unistd.h>

#include "base/functional/bind.h"
#include "base/message_loop/run_loop.h"
#include "ferry/platform/platform_channel.h"
#include "ferry/public/system/invitation.h"
#include "ferry/public/system/ipc_support.h"
#include "ferry/public/system/message_pipe.h"
#include "ferry/public/watchers/simple_watcher.h"
#include "testing/bench.h"
#include "testing/socket_echo.h"

namespace ferry {
namespace {

constexpr int kRoundTrips = 5000;
constexpr size_t kMessageSize = 100;

// One of the two processes, with its end of the message pipe. Like the bindings, it reads and
// answers messages in tasks of the main thread.
class Player {
 public:
  explicit Player(PlatformChannelEndpoint endpoint)
      : pipe_(IsolatedConnection().Connect(std::move(endpoint))) {
    CHECK(watcher_.Watch(pipe_.get(), kSignalReadable,
                         base::BindRepeating(&Player::OnReadable, base::Unretained(this))) ==
          FerryResult::kOk);
  }

  void Send() { CHECK(WriteMessageRaw(pipe_.get(), message_) == FerryResult::kOk); }

  // Runs until `count` messages have arrived, or until the peer has closed the pipe. Answers each
  // message but the last one.
  void Receive(int64_t count) {
    base::RunLoop loop;
    loop_ = &loop;
    left_ = count;
    loop.Run();
    loop_ = nullptr;
  }

 private:
  void OnReadable(FerryResult result) {
    if (result != FerryResult::kOk) return loop_->Quit();
    CHECK(ReadMessageRaw(pipe_.get(), &message_) == FerryResult::kOk);
    CHECK(message_.size() == kMessageSize);
    --left_ > 0 ? Send() : loop_->Quit();
  }

  const IpcSupportThread ipc_;
  const base::SingleThreadTaskExecutor tasks_;
  const ScopedMessagePipeHandle pipe_;
  SimpleWatcher watcher_{FROM_HERE, SimpleWatcher::ArmingPolicy::kAutomatic};
  std::vector<uint8_t> message_ = std::vector<uint8_t>(kMessageSize);
  base::RunLoop* loop_ = nullptr;
  int64_t left_ = 0;
};

}  // namespace
}  // namespace ferry

int main() {
  testing::SocketEcho sockets(ferry::kMessageSize);
  ferry::PlatformChannel channel;
  const pid_t child = testing::StartChild([&] {
    channel.TakeLocalEndpoint();
    ferry::Player(channel.TakeRemoteEndpoint()).Receive(INT64_MAX);
  });
  channel.ResetEmbeddedPlatformHandle();
  {
    ferry::Player player(channel.TakeLocalEndpoint());
    const auto over_pipe = [&] {
      player.Send();
      player.Receive(ferry::kRoundTrips);
    };
    testing::CompareWith("bare socket pair", over_pipe,
                         [&] { sockets.Exchange(ferry::kRoundTrips); });
  }
  waitpid(child, nullptr, 0);
}
