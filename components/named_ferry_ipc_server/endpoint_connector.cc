#include "components/named_ferry_ipc_server/endpoint_connector.h"

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/task/sequenced_task_runner.h"
#include "ferry/platform/named_platform_channel.h"

namespace ferry {
namespace {

constexpr base::TimeDelta kRetryDelay = base::Seconds(3);
// If accepting a client fails, the client stays in the port's queue. Without this pause, the thread
// would try again at once, in a busy loop.
constexpr base::TimeDelta kPauseAfterFailure = base::Milliseconds(100);

}  // namespace

NamedFerryServerEndpointConnector::NamedFerryServerEndpointConnector(
    std::string server_name, base::ScopedMachReceiveRight port,
    base::scoped_refptr<UntrustedPeerAdmission> admission,
    base::RepeatingCallback<void(IncomingClient)> on_client)
    : server_name_(std::move(server_name)),
      admission_(std::move(admission)),
      on_client_(std::move(on_client)),
      port_(std::move(port)) {}

NamedFerryServerEndpointConnector::~NamedFerryServerEndpointConnector() {
  source_.reset();
  if (port_.is_valid()) platform::BootstrapRelease(std::move(port_));
}

void NamedFerryServerEndpointConnector::Start() {
  if (TryStart()) return;
  base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
      FROM_HERE,
      base::BindOnce(&NamedFerryServerEndpointConnector::Start, weak_factory_.GetWeakPtr()),
      kRetryDelay);
}

bool NamedFerryServerEndpointConnector::TryStart() {
  if (!port_.is_valid()) {
    NamedPlatformChannel channel({.server_name = server_name_});
    port_ = channel.TakeServerEndpoint().TakePlatformHandle().TakeMachReceiveRight();
  }
  if (!port_.is_valid()) return false;
  source_.emplace(server_name_, port_.get(),
                  base::BindRepeating(&NamedFerryServerEndpointConnector::HandleRequest,
                                      base::Unretained(this)));
  source_->Resume();
  return true;
}

void NamedFerryServerEndpointConnector::HandleRequest() {
  IncomingClient client;
  const platform::MachResult result = platform::BootstrapAccept(port_, &client.call);
  if (result == platform::MachResult::kTimedOut) return;
  const bool failed = result != platform::MachResult::kSuccess;
  const bool failed_before = std::exchange(last_accept_failed_, failed);
  if (failed) {
    LOG_IF(ERROR, !failed_before) << "Cannot accept a client of " << server_name_ << ": " << result;
    return base::PlatformThread::Sleep(kPauseAfterFailure);
  }
  if (const uid_t user = client.call.identity.effective_uid(); IsUntrustedUser(user)) {
    client.place = admission_->Admit(user);
    if (!client.place) return;
  }
  on_client_.Run(std::move(client));
}

}  // namespace ferry
