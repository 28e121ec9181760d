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

// Provides everything that the update client and the updater's own services need: prefs, policies,
// network access, the package cache, the worker processes and the application locks.
//
// Keeps the prefs open until the last reference to the configurator is gone. If they are the global
// prefs, no other process can open them until then. Create, use and release a configurator on the
// sequence of the prefs.
class Configurator final : public CommonConfigurator {
 public:
  // Blocks while it reads the policies and finds out whether the machine is managed. `constants`
  // must outlive the configurator.
  //
  // The package cache is the folder "znx_cache" beside the prefs file. All versions of the updater
  // share the cache beside the global prefs. Only one process at a time uses this cache, since only
  // one can have the global prefs open.
  Configurator(base::scoped_refptr<UpdaterPrefs> prefs, const ExternalConstants& constants,
               UpdaterScope scope)
      : Configurator(std::move(prefs), constants, scope, MakeUnzipperFactory(scope),
                     MakePatcherFactory(scope)) {}
  // Lets tests unpack and patch in their own process. A test program can't be started as a worker
  // process of the updater.
  Configurator(base::scoped_refptr<UpdaterPrefs> prefs, const ExternalConstants& constants,
               UpdaterScope scope,
               base::scoped_refptr<update_client::UnzipperFactory> unzipper_factory,
               base::scoped_refptr<update_client::PatcherFactory> patcher_factory);

  const base::scoped_refptr<PersistedData>& UpdaterPersistedData() const { return persisted_data_; }
  const base::scoped_refptr<PolicyService>& PolicyServiceRef() const { return policy_service_; }
  AppLocks& app_locks() const { return *app_locks_; }
  // Returns the logger that records all requests of the fetchers from `FetcherFactory`, or null if
  // usage statistics aren't allowed. Call the logger's `Flush` before the process exits, otherwise
  // the last records are lost.
  const base::scoped_refptr<TelemetryLogger>& TelemetryLoggerRef() const {
    return telemetry_logger_;
  }

  // Returns the browser's user ID, if the browser has registered one.
  std::map<std::string, std::string> RequestExtras() const override;
  std::string DownloadPreference() const override;
  std::optional<bool> IsManagedMachine() const override;
  // The fetchers always use the proxy that the policies contained when `FetcherFactory` was first
  // called.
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

  // Returns a new random time at each call, between zero and the `startup_delay` of the constants.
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
  // These two factories are created when they are first needed.
  base::scoped_refptr<update_client::NetworkFetcherFactory> fetcher_factory_;
  base::scoped_refptr<update_client::ZnxDownloaderFactory> downloader_factory_;
  // These two members are null if usage statistics aren't allowed.
  std::unique_ptr<LogUploader> log_uploader_;
  base::scoped_refptr<TelemetryLogger> telemetry_logger_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_CONFIGURATOR_CONFIGURATOR_H_
