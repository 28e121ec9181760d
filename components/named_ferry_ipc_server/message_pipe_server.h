#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_MESSAGE_PIPE_SERVER_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_MESSAGE_PIPE_SERVER_H_

#include <stdint.h>
#include <sys/types.h>

#include <any>
#include <memory>
#include <string>
#include <variant>

#include "base/task/sequence_bound.h"
#include "components/named_ferry_ipc_server/endpoint_connector.h"
#include "ferry/public/system/invitation.h"

namespace ferry {

struct NamedServerOptions {
  struct UseIsolatedConnection {};

  // Must not be empty. Everybody can call a name of root, and only its own user any other.
  std::string server_name;
  // How a client gets its pipe. Brokers, as all of the updater's programs are, need the isolated
  // connection. Others get an invitation with a pipe of this name, which is no number from 1 to 6.
  std::variant<UseIsolatedConnection, uint64_t, std::string> message_pipe_id;
  uint32_t extra_invitation_flags = 0;
  // Has the name already, when the server is started for the first time. If it is empty, or later,
  // the server takes the name, or waits until that is free.
  base::ScopedMachReceiveRight port = base::ScopedMachReceiveRight();
};

// Who has called, as the kernel vouches for it.
struct PeerConnectionInfo {
  // For the log. It may belong to another process by now, so decide nothing by it.
  pid_t pid = 0;
  platform::AuditToken audit_token;
  // Null unless the client is an untrusted peer. Untrusted peers are counted while their connection
  // or a copy of this exists: they can tie their pipe up so that it outlasts the connection, and
  // must not do so without limit.
  std::shared_ptr<const UntrustedPeerAdmission::Place> place;
};

// Turns the calls for a name into message pipes. Lives on one sequence, where its callbacks run.
class NamedFerryMessagePipeServer {
 public:
  // Nothing refuses the client. Anything else comes back with the client's pipe.
  using Validator = base::RepeatingCallback<std::any(const PeerConnectionInfo&)>;
  // The connection is null unless it is an isolated one.
  using OnPipeReady =
      base::RepeatingCallback<void(ScopedMessagePipeHandle, const PeerConnectionInfo&,
                                   const std::any& context, std::unique_ptr<IsolatedConnection>)>;

  NamedFerryMessagePipeServer(NamedServerOptions options, Validator validator,
                              OnPipeReady on_pipe_ready);

  // Each does nothing the second time. The name is taken and released a little later, in order.
  void StartServer();
  // No callback runs afterwards. Pipes that were handed out go on.
  void StopServer();

 private:
  void OnClientConnected(IncomingClient client);

  NamedServerOptions options_;
  const Validator validator_;
  const OnPipeReady on_pipe_ready_;
  // Connections may outlast a stop, and still count after the next start.
  const base::scoped_refptr<UntrustedPeerAdmission> admission_;
  const base::scoped_refptr<base::SequencedTaskRunner> connector_runner_;
  // While started.
  base::SequenceBound<NamedFerryServerEndpointConnector> connector_;
  base::WeakPtrFactory<NamedFerryMessagePipeServer> weak_factory_{this};
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_MESSAGE_PIPE_SERVER_H_
