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
  // `UseIsolatedConnection` is for clients that are IPC brokers, like all programs of the updater.
  // Other clients get an invitation with a message pipe. For such clients, `message_pipe_id` is the
  // name of the pipe: any text or number, except the numbers 1 to 6, which would mean a second or a
  // later pipe of the invitation.
  std::variant<UseIsolatedConnection, uint64_t, std::string> message_pipe_id;
  uint32_t extra_invitation_flags = 0;
  // An open port that already has the name `server_name`, if there is one. The server uses this
  // port only at its first start. In all other cases, the server creates a port with this name
  // itself, as soon as no other process has the name.
  base::ScopedMachReceiveRight port = base::ScopedMachReceiveRight();
};

struct PeerConnectionInfo {
  // The client may have ended, and another process may have this id by now. So use the id only for
  // log messages.
  pid_t pid = 0;
  platform::AuditToken audit_token;
  // Counts this client towards the limits for untrusted users. Null for trusted clients.
  //
  // The client is counted until its connection has ended and all copies of this pointer are
  // destroyed. Keep a copy as long as you keep the client's message pipe: an untrusted client can
  // make the pipe outlast the connection, and could otherwise collect any number of pipes.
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

  // `StartServer` and `StopServer` return at once. The server takes or releases its name a little
  // later, in the order of the calls. A second `StartServer` or `StopServer` in a row does nothing.
  void StartServer();
  // No callback runs after this call. The pipes to clients stay open.
  void StopServer();

 private:
  void OnClientConnected(IncomingClient client);

  NamedServerOptions options_;
  const Validator validator_;
  const OnPipeReady on_pipe_ready_;
  // Counts the connections of untrusted users. The counts are kept when the server stops, because
  // connections can outlast the stop.
  const base::scoped_refptr<UntrustedPeerAdmission> admission_;
  const base::scoped_refptr<base::SequencedTaskRunner> connector_runner_;
  // Null while the server is stopped.
  base::SequenceBound<NamedFerryServerEndpointConnector> connector_;
  base::WeakPtrFactory<NamedFerryMessagePipeServer> weak_factory_{this};
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_MESSAGE_PIPE_SERVER_H_
