#ifndef COMPONENTS_NAMED_FERRY_IPC_SERVER_ENDPOINT_CONNECTOR_H_
#define COMPONENTS_NAMED_FERRY_IPC_SERVER_ENDPOINT_CONNECTOR_H_

#include <memory>
#include <optional>
#include <string>

#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/process/dispatch_source.h"
#include "components/named_ferry_ipc_server/untrusted_peer_admission.h"
#include "platform/ports/bootstrap.h"

namespace ferry {

// A client that has connected to a server. To serve the client, move `call.answer_to` out of this
// object. Otherwise the client is refused when the object is destroyed.
struct IncomingClient {
  platform::BootstrapClient call;
  // Counts this client towards the limits for untrusted users. Null for trusted clients.
  std::unique_ptr<UntrustedPeerAdmission::Place> place;
};

// Publishes a server's name, and accepts the clients that connect to it. Lives on a sequence that
// may block.
class NamedFerryServerEndpointConnector {
 public:
  // `port` must already have the name `server_name`, or be empty. If it is empty, `Start` creates a
  // port with this name. `on_client` runs on a thread that belongs to the connector.
  NamedFerryServerEndpointConnector(std::string server_name, base::ScopedMachReceiveRight port,
                                    base::scoped_refptr<UntrustedPeerAdmission> admission,
                                    base::RepeatingCallback<void(IncomingClient)> on_client);
  ~NamedFerryServerEndpointConnector();

  // Takes the name and begins to accept clients. If another process has the name, tries again every
  // three seconds until the name is free.
  void Start();

 private:
  bool TryStart();
  void HandleRequest();

  const std::string server_name_;
  const base::scoped_refptr<UntrustedPeerAdmission> admission_;
  const base::RepeatingCallback<void(IncomingClient)> on_client_;
  base::ScopedMachReceiveRight port_;
  std::optional<base::DispatchSourceMach> source_;
  // Only used on the thread of `source_`.
  bool last_accept_failed_ = false;
  base::WeakPtrFactory<NamedFerryServerEndpointConnector> weak_factory_{this};
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_ENDPOINT_CONNECTOR_H_
