#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_NAMED_FERRY_IPC_SERVER_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_NAMED_FERRY_IPC_SERVER_H_

#include <stdint.h>

#include <any>
#include <map>
#include <memory>

#include "components/named_ferry_ipc_server/message_pipe_server.h"

namespace ferry {

// Serves an interface to all processes that connect to the server's name (see client.h). Programs
// use the derived class `TypedFerryIpcServer`. This class contains everything that doesn't depend
// on the interface.
//
// For each client, the server calls a function of the program, the
// `TypedFerryIpcServer::ImplementationProvider`, with the client's identity. The provider returns
// the object that serves this client, or null to refuse the client. The client is served until
// either side closes the pipe, the client sends something invalid, or the server stops.
//
// A client is untrusted if its effective user is neither root nor the server's user. Untrusted
// users can only have a limited number of connections (untrusted_peer_admission.h). Over each
// connection they can only use a limited amount of memory, and send no handles except pipes and
// shared memory (ipc_core/untrusted_peer_limits.h). The provider has to decide which calls an
// untrusted client may make.
//
// An object of this class must be used on one sequence, on which the clients' calls arrive too. The
// process needs a thread pool and an `IpcSupportThread`.
class NamedFerryIpcServer {
 public:
  using ReceiverId = uint64_t;

  virtual ~NamedFerryIpcServer() = default;

  // Starts the server, which takes its name in the background. If another process has the name, the
  // server waits until the name is free. Also raises this process's limit for open descriptors as
  // far as possible. Does nothing if the server is already started.
  void StartServer() { pipe_server_.StartServer(); }

  // Disconnects all clients at once, and releases the name a little later. The server can be
  // started again.
  void StopServer();

  // Disconnects one client. The disconnect handler doesn't run.
  void OnClientDisconnected(ReceiverId id);

  // `handler` runs whenever a client has disconnected. It may stop or destroy the server.
  void SetDisconnectHandler(base::RepeatingClosure handler) {
    disconnect_handler_ = std::move(handler);
  }

  // Returns the client whose call or disconnection is being handled.
  virtual ReceiverId CurrentReceiverId() const = 0;

 protected:
  NamedFerryIpcServer(NamedServerOptions options, NamedFerryMessagePipeServer::Validator validator);

  // The derived class must call this function when the pipe of the current client has broken.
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
