#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_NAMED_FERRY_IPC_SERVER_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_NAMED_FERRY_IPC_SERVER_H_

#include <stdint.h>

#include <any>
#include <map>
#include <memory>

#include "components/named_ferry_ipc_server/message_pipe_server.h"

namespace ferry {

// Serves an interface under a name, to every process that knows the name (client.h). Programs use
// `TypedFerryIpcServer`; this is what it does whatever the interface.
//
// For each call the provider learns who is calling, and chooses an implementation for the client or
// refuses it. The client is then served until either side closes the pipe, something invalid comes,
// or the server stops.
//
// A client whose effective user is neither root nor the server's is an untrusted peer.
// Untrusted peers get only so many connections (untrusted_peer_admission.h), and on each only so
// much memory and no handles but pipes and shared memory (ipc_core/untrusted_peer_limits.h). What
// they may ask for is the provider's business.
//
// Lives on one sequence, where all calls are dispatched. Needs the thread pool and IPC support.
class NamedFerryIpcServer {
 public:
  using ReceiverId = uint64_t;

  virtual ~NamedFerryIpcServer() = default;

  // Takes the name soon, or as soon as it is free. Raises this process's limit of descriptors as
  // far as it may. Does nothing while started.
  void StartServer() { pipe_server_.StartServer(); }

  // Gives the name up soon, and drops all clients now. It can be started again.
  void StopServer();

  // Drops one client. The disconnect handler doesn't run for that.
  void OnClientDisconnected(ReceiverId id);

  // `handler` runs whenever a client has gone, and may stop or destroy the server.
  void SetDisconnectHandler(base::RepeatingClosure handler) {
    disconnect_handler_ = std::move(handler);
  }

  // The client whose call or disconnection is being handled.
  virtual ReceiverId CurrentReceiverId() const = 0;

 protected:
  NamedFerryIpcServer(NamedServerOptions options, NamedFerryMessagePipeServer::Validator validator);

  // To be called when the pipe of the current client has broken.
  void OnCurrentClientGone();

 private:
  virtual ReceiverId BindClient(ScopedMessagePipeHandle pipe, const std::any& context,
                                const PeerConnectionInfo& peer) = 0;
  virtual void UnbindClient(ReceiverId id) = 0;
  virtual void UnbindAllClients() = 0;

  void OnPipeReady(ScopedMessagePipeHandle pipe, const PeerConnectionInfo& peer,
                   const std::any& context, std::unique_ptr<IsolatedConnection> connection);

  base::RepeatingClosure disconnect_handler_;
  NamedFerryMessagePipeServer pipe_server_;
  std::map<ReceiverId, std::unique_ptr<IsolatedConnection>> connections_;
  base::WeakPtrFactory<NamedFerryIpcServer> weak_factory_{this};
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_NAMED_FERRY_IPC_SERVER_H_
