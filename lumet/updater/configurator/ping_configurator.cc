#include "lumet/updater/configurator/ping_configurator.h"

#include "base/functional/bind.h"
#include "components/update_client/downloads/znx_downloader_factory.h"
#include "components/update_client/stores/persisted_data.h"
#include "components/update_client/stores/znx_cache.h"
#include "lumet/updater/configurator/common_configurator.h"
#include "lumet/updater/net/network.h"

namespace updater {
namespace {

namespace engine = update_client;

prefs::PrefService* NoPrefs() { return nullptr; }

class PingConfigurator final : public CommonConfigurator {
 public:
  PingConfigurator(const ExternalConstants& constants, UpdaterScope scope)
      : CommonConfigurator(constants, scope) {}

  std::map<std::string, std::string> RequestExtras() const override { return {}; }
  std::string DownloadPreference() const override { return {}; }
  std::optional<bool> IsManagedMachine() const override { return std::nullopt; }
  base::scoped_refptr<engine::NetworkFetcherFactory> FetcherFactory() override {
    if (!fetcher_factory_) fetcher_factory_ = MakeNetworkFetcherFactory(constants());
    return fetcher_factory_;
  }
  engine::UpdateClientPersistedDataInterface* EnginePersistedData() const override {
    return &nothing_persisted_;
  }

  // Pings don't need any of these functions.
  std::vector<GURL> UpdateUrl() const override { NOTREACHED(); }
  std::vector<GURL> UpdateUrl(engine::UpdateServerType) const override { NOTREACHED(); }
  bool RequestSigningEnabled() const override { NOTREACHED(); }
  engine::ProofKey ServerProofKey(engine::UpdateServerType) const override { NOTREACHED(); }
  engine::UpdaterStateProvider GetUpdaterStateProvider() const override { NOTREACHED(); }
  bool IsConnectionMetered() const override { NOTREACHED(); }
  base::scoped_refptr<engine::ZnxCache> PackageCache() const override { NOTREACHED(); }
  base::scoped_refptr<engine::ZnxDownloaderFactory> DownloaderFactory() override { NOTREACHED(); }
  bool BackgroundDownloadsEnabled() const override { NOTREACHED(); }
  base::scoped_refptr<engine::UnzipperFactory> UnzipperSource() override { NOTREACHED(); }
  base::scoped_refptr<engine::PatcherFactory> PatcherSource() override { NOTREACHED(); }
  engine::PublisherKeys PackagePublisherKeys() const override { NOTREACHED(); }
  base::TimeDelta UpdateDelay() const override { NOTREACHED(); }
  base::TimeDelta StartupDelay() const override { NOTREACHED(); }
  base::TimeDelta NextCheckDelay() const override { NOTREACHED(); }
  prefs::PrefService* PrefStore() const override { NOTREACHED(); }

 private:
  mutable engine::UpdateClientPersistedData nothing_persisted_{base::BindRepeating(&NoPrefs),
                                                               nullptr};
  base::scoped_refptr<engine::NetworkFetcherFactory> fetcher_factory_;
};

}  // namespace

base::scoped_refptr<update_client::Configurator> CreatePingConfigurator(
    const ExternalConstants& constants, UpdaterScope scope) {
  return base::MakeRefCounted<PingConfigurator>(constants, scope);
}

}  // namespace updater
