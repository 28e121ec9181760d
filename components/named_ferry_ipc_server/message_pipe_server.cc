#include "components/named_ferry_ipc_server/message_pipe_server.h"

#include <sys/resource.h>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/task/thread_pool.h"

namespace ferry {
namespace {

// Raises this process's limit for open descriptors. The limit may be as low as 256, but a single
// message can contain 1024 descriptors.
void RaiseDescriptorLimit() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  PLOG_IF(WARNING, setrlimit(RLIMIT_NOFILE, &limit) != 0) << "Cannot allow more descriptors";
}

}  // namespace

NamedFerryMessagePipeServer::NamedFerryMessagePipeServer(NamedServerOptions options,
                                                         Validator validator,
                                                         OnPipeReady on_pipe_ready)
    : options_(std::move(options)),
      validator_(std::move(validator)),
      on_pipe_ready_(std::move(on_pipe_ready)),
      admission_(base::MakeRefCounted<UntrustedPeerAdmission>()),
      connector_runner_(base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()})) {
  CHECK(!options_.server_name.empty());
}

void NamedFerryMessagePipeServer::StartServer() {
  if (connector_) return;
  RaiseDescriptorLimit();
  const auto post_here = [runner = base::SequencedTaskRunner::GetCurrentDefault(),
                          server = weak_factory_.GetWeakPtr()](IncomingClient client) {
    runner->PostTask(FROM_HERE, base::BindOnce(&NamedFerryMessagePipeServer::OnClientConnected,
                                               server, std::move(client)));
  };
  connector_ = base::SequenceBound<NamedFerryServerEndpointConnector>(
      connector_runner_, options_.server_name, std::move(options_.port), admission_,
      base::BindRepeating(post_here));
  connector_.AsyncCall(FROM_HERE, &NamedFerryServerEndpointConnector::Start);
}

void NamedFerryMessagePipeServer::StopServer() {
  weak_factory_.InvalidateWeakPtrs();
  connector_.Reset();
}

void NamedFerryMessagePipeServer::OnClientConnected(IncomingClient client) {
  const PeerConnectionInfo peer = {client.call.identity.pid(), client.call.identity,
                                   std::move(client.place)};
  const std::any context = validator_.Run(peer);
  if (!context.has_value()) {
    LOG_IF(ERROR, base::IsWithinLogLimit())
        << "Process " << peer.pid << " is not a trusted ferry endpoint. Connection refused.";
    return;
  }

  PlatformChannelEndpoint endpoint(PlatformHandle(std::move(client.call.answer_to)));
  const base::Process process = base::Process::Open(peer.pid);
  const uint32_t flags =
      options_.extra_invitation_flags | (peer.place ? kInvitationUntrustedPeer : 0);
  // `free_place` runs when the connection has ended. It does nothing, but until then it owns a copy
  // of `peer.place`. So the client counts towards the limits for untrusted users as long as it is
  // connected.
  base::OnceClosure free_place;
  if (peer.place) free_place = base::BindOnce([place = peer.place] {});

  ScopedMessagePipeHandle pipe;
  std::unique_ptr<IsolatedConnection> connection;
  const auto& pipe_id = options_.message_pipe_id;
  if (std::holds_alternative<NamedServerOptions::UseIsolatedConnection>(pipe_id)) {
    connection = std::make_unique<IsolatedConnection>();
    pipe = connection->Connect(std::move(endpoint), process, flags, std::move(free_place));
  } else {
    OutgoingInvitation invitation;
    invitation.set_extra_flags(flags);
    const uint64_t* number = std::get_if<uint64_t>(&pipe_id);
    pipe = number ? invitation.AttachMessagePipe(*number)
                  : invitation.AttachMessagePipe(std::get<std::string>(pipe_id));
    OutgoingInvitation::Send(std::move(invitation), process, std::move(endpoint),
                             std::move(free_place));
  }
  on_pipe_ready_.Run(std::move(pipe), peer, context, std::move(connection));
}

}  // namespace ferry
