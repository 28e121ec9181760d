#include "base/process/mach_port_rendezvous.h"

#include <stdlib.h>
#include <string.h>
#include <sys/epoll.h>
#include <unistd.h>

#include <vector>

#include "base/diagnostics/check_error.h"
#include "base/features.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/process/process.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/stringprintf.h"
#include "base/synchronization/wait_until_readable.h"
#include "platform/ports/bootstrap.h"

namespace base {
namespace {

using platform::BootstrapResult;
using platform::MachResult;

// The id of the message with which the server answers a call. The message carries the port rights
// and, in the same order, their keys. If no rights are registered for the caller, the server closes
// the connection without an answer.
constexpr uint32_t kAnswerId = 0x4d525a56;  // "MRZV"

constexpr TimeDelta kTimeout = Seconds(10);
constexpr char kPolicyVariable[] = "MACH_PORT_RENDEZVOUS_PEER_VALDATION";

std::string ServerName(pid_t pid) {
  return StringPrintf("%s.MachPortRendezvousServer.%d", BaseBundleID().c_str(), pid);
}

void Watch(const ScopedFD& events, int fd) {
  epoll_event event = {.events = EPOLLIN};
  PCHECK(epoll_ctl(events.get(), EPOLL_CTL_ADD, fd, &event) == 0);
}

bool HasEnded(const ScopedFD& process) {
  pollfd ended = {process.get(), POLLIN, 0};
  return WaitUntilReadable({&ended, 1}, TimeDelta());
}

// Returns whether `sender` is the parent of this process and can be trusted. The process id alone
// doesn't prove that: if the original parent has ended, a process of another user may have become
// the new parent.
bool IsFromParent(const platform::AuditToken& sender, pid_t parent) {
  return sender.pid() == parent &&
         (sender.effective_uid() == 0 || sender.effective_uid() == geteuid());
}

std::optional<MachPortsForRendezvous> ReadAnswer(platform::MachMessage answer) {
  std::vector<uint32_t> keys(answer.handles.size());
  if (answer.id != kAnswerId || answer.bytes.size() != keys.size() * sizeof(uint32_t))
    return std::nullopt;
  memcpy(keys.data(), answer.bytes.data(), answer.bytes.size());
  MachPortsForRendezvous ports;
  for (size_t i = 0; i < keys.size(); ++i) ports.emplace(keys[i], std::move(answer.handles[i]));
  return ports;
}

std::optional<MachPortsForRendezvous> FetchPorts() {
  const pid_t parent = getppid();
  const std::string name = ServerName(parent);
  ScopedMachReceiveRight answers;
  const BootstrapResult found = platform::BootstrapLookUp(name, &answers);
  if (found != BootstrapResult::kSuccess) {
    LOG(ERROR) << "bootstrap_look_up " << name << ": " << found;
    return std::nullopt;
  }

  platform::MachMessage answer;
  const MachResult result = platform::ReceiveMachMessage(answers, &answer, kTimeout);
  if (result == MachResult::kPeerGone) return MachPortsForRendezvous();
  if (result != MachResult::kSuccess) {
    LOG(ERROR) << "mach_msg: " << result;
    return std::nullopt;
  }
  return IsFromParent(answer.sender, parent) ? ReadAnswer(std::move(answer)) : std::nullopt;
}

}  // namespace

MachPortRendezvousServer& MachPortRendezvousServer::GetInstance() {
  static auto& instance = *new MachPortRendezvousServer;
  return instance;
}

MachPortRendezvousServer::MachPortRendezvousServer() : events_(epoll_create1(EPOLL_CLOEXEC)) {
  Publish();
}

void MachPortRendezvousServer::PublishAgainForTests() {
  source_.reset();
  platform::BootstrapRelease(std::move(port_));
  Publish();
}

void MachPortRendezvousServer::Publish() {
  const std::string name = ServerName(getpid());
  const BootstrapResult result = platform::BootstrapCheckIn(name, &port_);
  CHECK_LOGGED(result == BootstrapResult::kSuccess)
      << "bootstrap_check_in " << name << ": " << result;
  Watch(events_, port_.get());
  source_.emplace(name, events_.get(),
                  BindRepeating(&MachPortRendezvousServer::HandleEvent, Unretained(this)));
  source_->Resume();
}

void MachPortRendezvousServer::RegisterPortsForPid(pid_t pid, MachPortsForRendezvous ports) {
  ScopedFD process = OpenProcessDescriptor(pid);
  // The child may have ended already.
  if (!process.is_valid()) return;
  Watch(events_, process.get());
  // An earlier child may have had the same process id. If the server hasn't noticed yet that the
  // earlier child has ended, this replaces the rights of that child.
  clients_.insert_or_assign(pid, Client{std::move(process), std::move(ports)});
}

void MachPortRendezvousServer::HandleEvent() {
  {
    const AutoLock hold(lock_);
    std::erase_if(clients_, [](const auto& entry) { return HasEnded(entry.second.process); });
  }
  AnswerClient();
}

void MachPortRendezvousServer::AnswerClient() {
  platform::BootstrapClient client;
  const MachResult accepted = platform::BootstrapAccept(port_, &client);
  if (accepted != MachResult::kSuccess) {
    // After any error except `kTimedOut`, the client is still waiting to be accepted, so this
    // function is called again at once. The pause keeps this loop from using up the processor.
    if (accepted != MachResult::kTimedOut) PlatformThread::Sleep(Milliseconds(100));
    return;
  }
  // Any process on the machine can call this server as often as it likes. So if there are no port
  // rights for the caller, this isn't logged.
  std::optional<MachPortsForRendezvous> ports = TakePorts(client.identity);
  if (!ports) return;

  std::vector<uint32_t> keys;
  std::vector<platform::MachHandle> handles;
  for (auto& [key, port] : *ports) {
    keys.push_back(key);
    handles.push_back(std::move(port));
  }
  const MachResult sent = platform::SendMachMessage(
      client.answer_to, kAnswerId,
      {reinterpret_cast<const uint8_t*>(keys.data()), keys.size() * sizeof(uint32_t)}, handles,
      TimeDelta());
  LOG_IF(ERROR, sent != MachResult::kSuccess) << "mach_msg send: " << sent;
}

std::optional<MachPortsForRendezvous> MachPortRendezvousServer::TakePorts(
    const platform::AuditToken& caller) {
  const AutoLock hold(lock_);
  const auto client = clients_.find(caller.pid());
  if (client == clients_.end()) return std::nullopt;
  // The process id doesn't prove that the caller is our child. A process of another user may have
  // called and then ended, and the kernel may have given its id to our child. The caller's user id
  // tells the two processes apart.
  if (caller.effective_uid() != geteuid() || HasEnded(client->second.process)) return std::nullopt;
  MachPortsForRendezvous ports = std::move(client->second.ports);
  clients_.erase(client);
  return ports;
}

MachPortRendezvousClient* MachPortRendezvousClient::GetInstance() {
  static MachPortRendezvousClient* const instance = [] {
    std::optional<MachPortsForRendezvous> ports = FetchPorts();
    return ports ? new MachPortRendezvousClient(std::move(*ports)) : nullptr;
  }();
  return instance;
}

MachRendezvousPort MachPortRendezvousClient::TakePort(uint32_t key) {
  const AutoLock hold(lock_);
  const auto port = ports_.extract(key);
  return port ? std::move(port.mapped()) : MachRendezvousPort();
}

ScopedMachReceiveRight MachPortRendezvousClient::TakeReceiveRight(uint32_t key) {
  MachRendezvousPort port = TakePort(key);
  auto* const right = std::get_if<ScopedMachReceiveRight>(&port);
  return right ? std::move(*right) : ScopedMachReceiveRight();
}

PeerValidationPolicy GetPeerValidationPolicy() {
  const auto as_features_say = [] {
    if (FeatureList::IsEnabled(kMachPortRendezvousEnforcePeerRequirements))
      return PeerValidationPolicy::kEnforce;
    return FeatureList::IsEnabled(kMachPortRendezvousValidatePeerRequirements)
               ? PeerValidationPolicy::kValidateOnly
               : PeerValidationPolicy::kNoValidation;
  };
  if (FeatureList::GetInstance()) return as_features_say();
  static const PeerValidationPolicy policy = [&] {
    const char* const text = getenv(kPolicyVariable);
    int32_t level = 0;
    return text && StringToInt(text, &level) && level >= 0 && level <= 2
               ? static_cast<PeerValidationPolicy>(level)
               : as_features_say();
  }();
  return policy;
}

void SetPeerValidationPolicyForChild(std::map<std::string, std::string>* environment_changes) {
  environment_changes->emplace(kPolicyVariable,
                               NumberToString(static_cast<int32_t>(GetPeerValidationPolicy())));
}

}  // namespace base
