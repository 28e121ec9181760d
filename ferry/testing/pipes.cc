/*
 * Sends and receives text over message pipes, and connects a test to its child process. `Peer`
 * registers a port under a random name and passes that name to the child in a memory file. The
 * child reads it in `TakeParentEndpoint` and connects, while `TakeEndpoint` accepts the
 * connection.
 */
#include "ferry/testing/pipes.h"

#include "base/system/identifiers.h"
#include "ferry/platform/named_platform_channel.h"
#include "ferry/public/system/message_pipe.h"
#include "ferry/public/watchers/wait.h"
#include "ferry/testing/descriptors.h"
#include "platform/ports/bootstrap.h"
#include "testing/eventually.h"

namespace ferry::test {
namespace {

constexpr int kNameOfParent = 3;

}  // namespace

FerryResult Write(const ScopedHandle& pipe, std::string_view text,
                  std::vector<ScopedHandle> handles) {
  return WriteMessageRaw(pipe.get(), {reinterpret_cast<const uint8_t*>(text.data()), text.size()},
                         std::move(handles));
}

std::optional<std::string> Read(const ScopedHandle& pipe, std::vector<ScopedHandle>* handles) {
  std::vector<uint8_t> bytes;
  FerryResult result;
  while ((result = ReadMessageRaw(pipe.get(), &bytes, handles)) == FerryResult::kShouldWait)
    Wait(pipe.get(), kSignalReadable);
  if (result != FerryResult::kOk) return std::nullopt;
  return std::string(bytes.begin(), bytes.end());
}

// Returns an empty handle if the peer is closed or the message doesn't carry exactly one handle.
ScopedHandle ReadHandle(const ScopedHandle& pipe) {
  std::vector<ScopedHandle> handles;
  return Read(pipe, &handles) && handles.size() == 1 ? std::move(handles[0]) : ScopedHandle();
}

void Echo(const ScopedHandle& pipe) {
  std::vector<ScopedHandle> handles;
  // `std::exchange` leaves `handles` empty for the next `Read`.
  while (const std::optional<std::string> text = Read(pipe, &handles))
    Write(pipe, *text, std::exchange(handles, {}));
}

Peer::Peer(const std::string& name, const std::vector<std::string>& arguments,
           testing::Child::Options options) {
  const std::string port_name = "test.parent." + base::UnguessableToken::Create().ToString();
  // The port must be registered before the child starts, or the child might look up a name that
  // doesn't exist yet.
  CHECK(platform::BootstrapCheckIn(port_name, &port_) == platform::BootstrapResult::kSuccess);
  const base::ScopedFD file = FileWith(port_name);
  options.fds.emplace_back(file.get(), kNameOfParent);
  child_.emplace(name, arguments, options);
}

PlatformChannelEndpoint Peer::TakeEndpoint() {
  platform::BootstrapClient child;
  // The child connects at a time of its own, so accepting is retried until it succeeds.
  CHECK(testing::Eventually(
      [&] { return platform::BootstrapAccept(port_, &child) == platform::MachResult::kSuccess; }));
  return PlatformChannelEndpoint(PlatformHandle(std::move(child.answer_to)));
}

PlatformChannelEndpoint TakeParentEndpoint() {
  // The temporary `ScopedFD` closes the descriptor, so a child can call this only once.
  return NamedPlatformChannel::ConnectToServer(TextOf(base::ScopedFD(kNameOfParent)));
}

}  // namespace ferry::test
