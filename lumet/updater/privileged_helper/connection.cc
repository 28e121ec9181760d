#include "lumet/updater/privileged_helper/connection.h"

#include <array>
#include <bit>
#include <string>
#include <utility>

#include "base/scheduler/executor/current_thread.h"
#include "lumet/updater/privileged_helper/protocol.h"
#include "platform/ports/message_port.h"
#include "platform/ports/untrusted_peer_port.h"

namespace updater {
namespace {

using platform::MachResult;

constexpr base::TimeDelta kWithoutWaiting;

}  // namespace

HelperConnection::HelperConnection(platform::BootstrapClient caller, Delegate* delegate)
    : caller_(std::move(caller)), delegate_(delegate) {}

HelperConnection::~HelperConnection() { watch_.StopWatchingMachPort(); }

void HelperConnection::Welcome() {
  base::ScopedMachSendRight to_requests;
  if (!platform::CreateMachPortForUntrustedPeer(caller_.answer_to, &requests_, &to_requests))
    return delegate_->OnClosed(this);
  platform::MachHandle handles[] = {std::move(to_requests)};
  if (platform::SendMachMessage(caller_.answer_to, kHelperWelcome, {}, handles, kWithoutWaiting) !=
      MachResult::kSuccess) {
    return delegate_->OnClosed(this);
  }
  AwaitRequest();
}

void HelperConnection::AwaitRequest() {
  if (!base::CurrentIOThread::Get()->WatchMachReceivePort(requests_, &watch_, this))
    delegate_->OnClosed(this);
}

void HelperConnection::ReadRequest() {
  platform::MachMessage request;
  const MachResult result =
      platform::ReceiveMachMessage(requests_, &request, kWithoutWaiting, kMaxBrowserPathSize);
  if (result == MachResult::kTimedOut) return;
  if (result != MachResult::kSuccess || request.id != kHelperSetupRequest ||
      !request.handles.empty()) {
    return delegate_->OnClosed(this);
  }
  watch_.StopWatchingMachPort();
  delegate_->OnRequest(this,
                       base::FilePath(std::string(request.bytes.begin(), request.bytes.end())));
}

void HelperConnection::Answer(int32_t result) {
  const auto bytes = std::bit_cast<std::array<uint8_t, sizeof(result)>>(result);
  if (platform::SendMachMessage(caller_.answer_to, kHelperSetupAnswer, bytes, {},
                                kWithoutWaiting) != MachResult::kSuccess) {
    return delegate_->OnClosed(this);
  }
  AwaitRequest();
}

}  // namespace updater
