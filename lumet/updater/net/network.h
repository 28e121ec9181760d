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

// The proxy that the organisation's policies choose.
struct ProxyConfiguration {
  // Which proxy is used:
  //
  //   "direct"           none
  //   "system"           the proxy in the environment variables (see proxy_variables.h)
  //   any other value    `server`, or the same as for "system" if `server` is empty
  std::string mode;
  std::string server;   // "host:port", optionally with a scheme.
  std::string pac_url;  // A proxy auto-config script. The updater never runs it.

  bool operator==(const ProxyConfiguration&) const = default;
};

// Called after each request, on the sequence that made the request.
using NetworkEventCallback = base::RepeatingCallback<void(const proto::NetworkEvent&)>;

// Returns the factory through which the updater makes all of its HTTP requests. A fetcher first
// makes its request in this process. If the request fails before a response has started, the
// fetcher tries once more in a child process without privileges. POST requests are recorded in the
// event history, without their headers.
//
// Copies what it needs from `constants`. The fetchers need the thread pool, and IPC for the child
// process.
base::scoped_refptr<update_client::NetworkFetcherFactory> MakeNetworkFetcherFactory(
    const ExternalConstants& constants, std::optional<ProxyConfiguration> proxy = std::nullopt,
    NetworkEventCallback on_network_event = nullptr);

}  // namespace updater

#endif  // LUMET_UPDATER_NET_NETWORK_H_
