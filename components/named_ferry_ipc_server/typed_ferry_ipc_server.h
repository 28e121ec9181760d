#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_TYPED_FERRY_IPC_SERVER_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_TYPED_FERRY_IPC_SERVER_H_

#include <any>
#include <utility>

#include "components/named_ferry_ipc_server/named_ferry_ipc_server.h"
#include "ferry/public/bindings/receiver_set.h"

namespace ferry {

// A `NamedFerryIpcServer` that serves `Interface`:
//
//   TypedFerryIpcServer<Service> server_{
//       {.server_name = name},
//       base::BindRepeating([this](const PeerConnectionInfo& peer) -> Implementation<Service> {
//         if (peer.audit_token.effective_uid() == geteuid()) return &full_service_;
//         return &service_for_others_;
//       })};
//   server_.StartServer();
template <typename Interface>
class TypedFerryIpcServer final : public NamedFerryIpcServer {
 public:
  // Returns the object that serves a client, or null to refuse the client. The object must exist as
  // long as the client is served.
  using ImplementationProvider =
      base::RepeatingCallback<Implementation<Interface>(const PeerConnectionInfo&)>;

  struct Context {
    Implementation<Interface> implementation;
    PeerConnectionInfo peer;
  };

  TypedFerryIpcServer(NamedServerOptions options, ImplementationProvider provider)
      : NamedFerryIpcServer(std::move(options), base::BindRepeating(&Validate, provider)) {
    receivers_.set_disconnect_handler(base::BindRepeating([this] { OnCurrentClientGone(); }));
  }

  ReceiverId CurrentReceiverId() const override { return receivers_.current_receiver(); }
  // Returns the implementation and the identity of the client that `CurrentReceiverId` returns.
  // Ends the process if no call or disconnection is being handled.
  const Context& CurrentContext() const { return receivers_.current_context(); }

 private:
  static std::any Validate(const ImplementationProvider& provider, const PeerConnectionInfo& peer) {
    const Implementation<Interface> implementation = provider.Run(peer);
    return implementation ? std::any(implementation) : std::any();
  }

  ReceiverId BindClient(ScopedMessagePipeHandle pipe, const std::any& context,
                        const PeerConnectionInfo& peer) override {
    const auto implementation = std::any_cast<Implementation<Interface>>(context);
    return receivers_.Add(implementation, PendingReceiver<Interface>(std::move(pipe)),
                          {implementation, peer});
  }
  void UnbindClient(ReceiverId id) override { receivers_.Remove(id); }
  void UnbindAllClients() override { receivers_.Clear(); }

  ReceiverSet<Interface, Context> receivers_;
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_TYPED_FERRY_IPC_SERVER_H_
