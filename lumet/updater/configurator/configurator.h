#ifndef LUMET_UPDATER_CONFIGURATOR_CONFIGURATOR_H_
#define LUMET_UPDATER_CONFIGURATOR_CONFIGURATOR_H_

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "lumet/updater/configurator/app_locks.h"
#include "lumet/updater/configurator/common_configurator.h"
#include "lumet/updater/event_logging/telemetry_logger.h"
#include "lumet/updater/policy/policy_service.h"
#include "lumet/updater/state/persisted_data.h"
#include "lumet/updater/state/prefs.h"
#include "lumet/updater/workers/factories.h"

namespace updater {

class LogUploader;

// All that one updater works with, put together for the engine and the updater's own services:
// prefs, policies, the network, the package cache, the workers, and whose turn it is.
//
// It keeps the prefs, and with global ones their lock, until its last reference goes. Made, used
// and released on the sequence of the prefs.
class Configurator final : public CommonConfigurator {
 public:
  // Blocks: reads the policies and asks whether the machine is managed. The package cache is
  // "znx_cache" beside the prefs' file, so that only the holder of the global lock uses the shared
  // one. `constants` live longer.
  Configurator(base::scoped_refptr<UpdaterPrefs> prefs, const ExternalConstants& constants,
               UpdaterScope scope)
      : Configurator(std::move(prefs), constants, scope, MakeUnzipperFactory(scope),
                     MakePatcherFactory(scope)) {}
  // For programs that can't be started as workers.
  Configurator(base::scoped_refptr<UpdaterPrefs> prefs, const ExternalConstants& constants,
               UpdaterScope scope,
               base::scoped_refptr<update_client::UnzipperFactory> unzipper_factory,
               base::scoped_refptr<update_client::PatcherFactory> patcher_factory);

  const base::scoped_refptr<PersistedData>& UpdaterPersistedData() const { return persisted_data_; }
  const base::scoped_refptr<PolicyService>& PolicyServiceRef() const { return policy_service_; }
  AppLocks& app_locks() const { return *app_locks_; }
  // Null unless usage statistics are allowed. It gets every request of `FetcherFactory`'s fetchers;
  // whoever ends the process flushes it first.
  const base::scoped_refptr<TelemetryLogger>& TelemetryLoggerRef() const {
    return telemetry_logger_;
  }

  // Names the browser's user id, if it has registered one.
  std::map<std::string, std::string> RequestExtras() const override;
  std::string DownloadPreference() const override;
  std::optional<bool> IsManagedMachine() const override;
  // Its proxy is the one that the policies name at the first call.
  base::scoped_refptr<update_client::NetworkFetcherFactory> FetcherFactory() override;
  update_client::UpdateClientPersistedDataInterface* EnginePersistedData() const override;

  std::vector<GURL> UpdateUrl() const override { return PingUrl(); }
  std::vector<GURL> UpdateUrl(update_client::UpdateServerType server_type) const override {
    return PingUrl(server_type);
  }
  bool RequestSigningEnabled() const override { return constants().request_signing_enabled; }
  update_client::ProofKey ServerProofKey(
      update_client::UpdateServerType server_type) const override;
  update_client::UpdaterStateProvider GetUpdaterStateProvider() const override;
  bool IsConnectionMetered() const override { return false; }

  base::scoped_refptr<update_client::ZnxCache> PackageCache() const override;
  base::scoped_refptr<update_client::ZnxDownloaderFactory> DownloaderFactory() override;
  bool BackgroundDownloadsEnabled() const override { return false; }
  base::scoped_refptr<update_client::UnzipperFactory> UnzipperSource() override;
  base::scoped_refptr<update_client::PatcherFactory> PatcherSource() override;
  update_client::PublisherKeys PackagePublisherKeys() const override;
  base::TimeDelta UpdateDelay() const override { return base::TimeDelta(); }

  // A random part of the constants' start-up delay, drawn anew each time.
  base::TimeDelta StartupDelay() const override;
  base::TimeDelta NextCheckDelay() const override;
  prefs::PrefService* PrefStore() const override { return prefs_->GetPrefService(); }

 private:
  ~Configurator() override;

  void StartEventLogging();

  const base::scoped_refptr<UpdaterPrefs> prefs_;
  const base::scoped_refptr<PersistedData> persisted_data_;
  const std::unique_ptr<AppLocks> app_locks_;
  const base::scoped_refptr<PolicyService> policy_service_;
  const base::scoped_refptr<update_client::UnzipperFactory> unzipper_factory_;
  const base::scoped_refptr<update_client::PatcherFactory> patcher_factory_;
  const base::scoped_refptr<update_client::ZnxCache> package_cache_;
  const bool is_managed_device_;
  // Made when they are first asked for.
  base::scoped_refptr<update_client::NetworkFetcherFactory> fetcher_factory_;
  base::scoped_refptr<update_client::ZnxDownloaderFactory> downloader_factory_;
  // Both or none.
  std::unique_ptr<LogUploader> log_uploader_;
  base::scoped_refptr<TelemetryLogger> telemetry_logger_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_CONFIGURATOR_CONFIGURATOR_H_
