#ifndef FERRY_TESTING_PIPES_H_
#define FERRY_TESTING_PIPES_H_

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ferry/public/system/invitation.h"
#include "testing/child.h"

// Functions for tests that use message pipes, within one process or between a test and its child
// processes.
namespace ferry::test {

template <typename... Handles>
std::vector<ScopedHandle> HandlesOf(Handles... handles) {
  std::vector<ScopedHandle> list;
  (list.push_back(std::move(handles)), ...);
  return list;
}

FerryResult Write(const ScopedHandle& pipe, std::string_view text,
                  std::vector<ScopedHandle> handles = {});

// Waits for the next message. Returns std::nullopt if the peer is closed.
std::optional<std::string> Read(const ScopedHandle& pipe,
                                std::vector<ScopedHandle>* handles = nullptr);

// Waits for a message with one handle, and returns the handle.
ScopedHandle ReadHandle(const ScopedHandle& pipe);

// Sends every message back, until the peer is closed.
void Echo(const ScopedHandle& pipe);

// Starts a `TEST_CHILD` that can connect to this process by calling `TakeParentEndpoint` or
// `ConnectToParent`.
class Peer {
 public:
  explicit Peer(const std::string& name, const std::vector<std::string>& arguments = {},
                testing::Child::Options options = {});

  // Waits until the child connects, and returns this process's end of the channel.
  PlatformChannelEndpoint TakeEndpoint();
  // Returns a message pipe to a child that calls `ConnectToParent`.
  ScopedMessagePipeHandle Connect(uint32_t flags = 0, base::OnceClosure on_gone = {}) {
    return OutgoingInvitation::SendIsolated(TakeEndpoint(), "", {}, flags, std::move(on_gone));
  }

  testing::Child* operator->() { return &*child_; }

 private:
  base::ScopedMachReceiveRight port_;
  std::optional<testing::Child> child_;
};

PlatformChannelEndpoint TakeParentEndpoint();
inline ScopedMessagePipeHandle ConnectToParent() {
  return IncomingInvitation::AcceptIsolated(TakeParentEndpoint());
}

}  // namespace ferry::test

#endif  // FERRY_TESTING_PIPES_H_
