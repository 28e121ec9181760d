#include "components/named_ferry_ipc_server/named_ferry_ipc_server.h"

namespace ferry {

NamedFerryIpcServer::NamedFerryIpcServer(NamedServerOptions options,
                                         NamedFerryMessagePipeServer::Validator validator)
    : pipe_server_(std::move(options), std::move(validator),
                   base::BindRepeating(&NamedFerryIpcServer::OnPipeReady, base::Unretained(this))) {
}

void NamedFerryIpcServer::OnPipeReady(ScopedMessagePipeHandle pipe, const PeerConnectionInfo& peer,
                                      const std::any& context,
                                      std::unique_ptr<IsolatedConnection> connection) {
  const ReceiverId id = BindClient(std::move(pipe), context, peer);
  if (connection) connections_[id] = std::move(connection);
}

void NamedFerryIpcServer::OnCurrentClientGone() {
  const ReceiverId id = CurrentReceiverId();
  const base::WeakPtr<NamedFerryIpcServer> self = weak_factory_.GetWeakPtr();
  if (const base::RepeatingClosure handler = disconnect_handler_) handler.Run();
  if (self) OnClientDisconnected(id);
}

void NamedFerryIpcServer::OnClientDisconnected(ReceiverId id) {
  UnbindClient(id);
  connections_.erase(id);
}

void NamedFerryIpcServer::StopServer() {
  pipe_server_.StopServer();
  UnbindAllClients();
  connections_.clear();
}

}  // namespace ferry
