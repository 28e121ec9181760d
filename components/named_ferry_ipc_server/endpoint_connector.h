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

// A call that a server has taken. Dropping it refuses the client.
struct IncomingClient {
  platform::BootstrapClient call;
  // Null unless the client is an untrusted peer.
  std::unique_ptr<UntrustedPeerAdmission::Place> place;
};

// Holds a server's name and takes the calls for it. Lives on a sequence that may block.
class NamedFerryServerEndpointConnector {
 public:
  // `port` has the name already, unless it is empty. `on_client` runs on a thread of the
  // connector's own.
  NamedFerryServerEndpointConnector(std::string server_name, base::ScopedMachReceiveRight port,
                                    base::scoped_refptr<UntrustedPeerAdmission> admission,
                                    base::RepeatingCallback<void(IncomingClient)> on_client);
  ~NamedFerryServerEndpointConnector();

  // While somebody else has the name, tries again every three seconds.
  void Start();

 private:
  bool TryStart();
  void HandleRequest();

  const std::string server_name_;
  const base::scoped_refptr<UntrustedPeerAdmission> admission_;
  const base::RepeatingCallback<void(IncomingClient)> on_client_;
  base::ScopedMachReceiveRight port_;
  std::optional<base::DispatchSourceMach> source_;
  // Of the source's thread.
  bool last_accept_failed_ = false;
  base::WeakPtrFactory<NamedFerryServerEndpointConnector> weak_factory_{this};
};

}  // namespace ferry

#endif  // COMPONENTS_NAMED_FERRY_IPC_SERVER_ENDPOINT_CONNECTOR_H_
