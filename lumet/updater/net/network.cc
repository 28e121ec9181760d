#include "lumet/updater/net/network.h"

#include <atomic>

#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "lumet/updater/net/history_logging_network_fetcher.h"
#include "lumet/updater/net/http_fetcher.h"
#include "lumet/updater/net/worker_transfer.h"

namespace updater {
namespace {

class Factory final : public update_client::NetworkFetcherFactory {
 public:
  explicit Factory(HttpFetcherConfig config) : config_(std::move(config)) {}

  std::unique_ptr<update_client::NetworkFetcher> Create() const override {
    return std::make_unique<HistoryLoggingNetworkFetcher>(std::make_unique<HttpFetcher>(config_));
  }

 private:
  ~Factory() override = default;

  const HttpFetcherConfig config_;
};

std::optional<std::string> ChooseProxy(const ProxyConfiguration& proxy) {
  if (proxy.mode == "direct") return "";
  if (proxy.mode == "system") return std::nullopt;
  static std::atomic_flag has_warned;
  if (!proxy.pac_url.empty() && !has_warned.test_and_set())
    LOG(WARNING) << "The proxy policy names a PAC script. Such scripts are not run.";
  if (proxy.server.empty()) return std::nullopt;
  return proxy.server;
}

}  // namespace

base::scoped_refptr<update_client::NetworkFetcherFactory> MakeNetworkFetcherFactory(
    const ExternalConstants& constants, std::optional<ProxyConfiguration> proxy,
    NetworkEventCallback on_network_event) {
  HttpFetcherConfig config = {.settings = {.authority_pem = constants.tls_authority_pem},
                              .transports = {base::BindRepeating(&platform::StartHttpTransfer)},
                              .on_network_event = std::move(on_network_event)};
  // `GetUpdaterScope` needs the command line, which some tests don't have. In these tests, no
  // worker process is used.
  if (base::CommandLine::InitializedForCurrentProcess())
    config.transports.push_back(base::BindRepeating(&StartWorkerTransfer, GetUpdaterScope()));
  if (proxy) config.settings.proxy = ChooseProxy(*proxy);
  if (const std::optional<base::TimeDelta> timeout = constants.network_timeout)
    config.settings.timeouts = {*timeout, *timeout, *timeout};
  return base::MakeRefCounted<Factory>(std::move(config));
}

}  // namespace updater
