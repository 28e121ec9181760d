#ifndef LUMET_UPDATER_NET_NETWORK_H_
#define LUMET_UPDATER_NET_NETWORK_H_

#include <optional>
#include <string>

#include "base/functional/callback.h"
#include "components/update_client/net/network_fetcher.h"
#include "lumet/updater/settings/external_constants.h"

namespace updater {

namespace proto {
class NetworkEvent;  // lumet/updater/schemas/usage_stats.pb.h
}

// What the organisation's policies say about proxies.
struct ProxyConfiguration {
  // "direct": no proxy. "system": what the environment's usual variables say, as when there is no
  // server (proxy_variables.h). Any other: the server.
  std::string mode;
  std::string server;   // "host:port", with or without a scheme.
  std::string pac_url;  // Such scripts are not run; the log says so once.

  bool operator==(const ProxyConfiguration&) const = default;
};

// Gets every request that has ended, on the sequence that made it.
using NetworkEventCallback = base::RepeatingCallback<void(const proto::NetworkEvent&)>;

// The updater's way to the network. A request is made in this process. If that fails before any
// response has started, a child process without privileges tries once more. Posts are written to
// the history, with their bodies and without their headers.
//
// What is needed of `constants` is copied. The fetchers need the thread pool, and IPC for the
// child.
base::scoped_refptr<update_client::NetworkFetcherFactory> MakeNetworkFetcherFactory(
    const ExternalConstants& constants, std::optional<ProxyConfiguration> proxy = std::nullopt,
    NetworkEventCallback on_network_event = nullptr);

}  // namespace updater

#endif  // LUMET_UPDATER_NET_NETWORK_H_
