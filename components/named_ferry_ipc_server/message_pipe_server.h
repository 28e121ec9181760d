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

  // The name must not be empty. If the server runs as root, all users can connect to the name.
  // Otherwise, only the server's own user can.
  std::string server_name;
  // How a client gets its message pipe. `UseIsolatedConnection` is for clients that are brokers,
  // like all programs of the updater. Other clients get an invitation that contains a pipe with
  // this name, which can be text or a number. Numbers from 1 to 6 aren't allowed.
  std::variant<UseIsolatedConnection, uint64_t, std::string> message_pipe_id;
  uint32_t extra_invitation_flags = 0;
  // A port that already has the name, or an empty right. The first start of the server uses this
  // port. Without it, and after a stop, the server takes the name itself, and waits if the name
  // isn't free.
  base::ScopedMachReceiveRight port = base::ScopedMachReceiveRight();
};

// Identifies a client.
struct PeerConnectionInfo {
  // Another process may have this id by now, so use it only for log messages.
  pid_t pid = 0;
  platform::AuditToken audit_token;
  // The place that the client occupies among the connections of untrusted users. Null for trusted
  // clients.
  //
  // The place becomes free when the connection has ended and all copies of this object are
  // destroyed. So keep a copy together with the client's pipe. An untrusted client can make the
  // pipe outlast the connection, and the number of such pipes has to be limited too.
  std::shared_ptr<const UntrustedPeerAdmission::Place> place;
};

// Accepts the clients that connect to a name, and creates a message pipe to each of them. Lives on
// one sequence, on which the callbacks run too.
class NamedFerryMessagePipeServer {
 public:
  // Decides whether to serve a client. An empty result refuses the client. Any other result is
  // passed to `OnPipeReady` as `context`.
  using Validator = base::RepeatingCallback<std::any(const PeerConnectionInfo&)>;
  // Gets the pipe to a client. The `IsolatedConnection` is null if the client got an invitation.
  using OnPipeReady =
      base::RepeatingCallback<void(ScopedMessagePipeHandle, const PeerConnectionInfo&,
                                   const std::any& context, std::unique_ptr<IsolatedConnection>)>;

  NamedFerryMessagePipeServer(NamedServerOptions options, Validator validator,
                              OnPipeReady on_pipe_ready);

  // Both functions return at once. The server takes or releases its name a little later, in the
  // order of the calls. `StartServer` does nothing while the server is started, and `StopServer`
  // does nothing while it is stopped.
  void StartServer();
  // No callback runs after this call. The pipes to clients stay open.
  void StopServer();

 private:
  void OnClientConnected(IncomingClient client);

  NamedServerOptions options_;
  const Validator validator_;
  const OnPipeReady on_pipe_ready_;
  // Keeps its counts when the server stops, because connections can last longer than that.
  const base::scoped_refptr<UntrustedPeerAdmission> admission_;
  const base::scoped_refptr<base::SequencedTaskRunner> connector_runner_;
  // Null while the server is stopped.
  base::SequenceBound<NamedFerryServerEndpointConnector> connector_;
  base::WeakPtrFactory<NamedFerryMessagePipeServer> weak_factory_{this};
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_MESSAGE_PIPE_SERVER_H_
