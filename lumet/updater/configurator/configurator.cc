#include "lumet/updater/configurator/configurator.h"

#include <algorithm>
#include <utility>

#include "base/diagnostics/crash_key.h"
#include "base/functional/bind.h"
#include "base/identity/device_management.h"
#include "base/system/random.h"
#include "components/update_client/downloads/znx_downloader_factory.h"
#include "components/update_client/stores/znx_cache.h"
#include "lumet/updater/event_logging/event_logger.h"
#include "lumet/updater/net/network.h"
#include "lumet/updater/policy/managed_machine.h"
#include "lumet/updater/policy/usage_stats.h"
#include "lumet/updater/schemas/usage_stats.pb.h"
#include "lumet/updater/state/activity.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

constexpr char kBrowserAppId[] = "com.tarvel.browser";
constexpr char kPackageCacheFolder[] = "znx_cache";

constinit base::StaticCrashKey<base::CrashKeySize::k32> g_managed_key("managed");

void LogNetworkEvent(const base::scoped_refptr<TelemetryLogger>& logger,
                     const proto::NetworkEvent& event) {
  proto::Pellam4Metric metric;
  *metric.mutable_network_event() = event;
  logger->Log(metric);
}

}  // namespace

Configurator::Configurator(base::scoped_refptr<UpdaterPrefs> prefs,
                           const ExternalConstants& constants, UpdaterScope scope,
                           base::scoped_refptr<update_client::UnzipperFactory> unzipper_factory,
                           base::scoped_refptr<update_client::PatcherFactory> patcher_factory)
    : CommonConfigurator(constants, scope),
      prefs_(std::move(prefs)),
      persisted_data_(base::MakeRefCounted<PersistedData>(
          scope, prefs_->GetPrefService(), std::make_unique<ActivityDataService>(scope))),
      app_locks_(std::make_unique<AppLocks>(scope, persisted_data_)),
      policy_service_(base::MakeRefCounted<PolicyService>(constants)),
      unzipper_factory_(std::move(unzipper_factory)),
      patcher_factory_(std::move(patcher_factory)),
      package_cache_(base::MakeRefCounted<update_client::ZnxCache>(
          prefs_->directory().Append(kPackageCacheFolder))),
      is_managed_device_(base::IsManagedOrDomainJoinedDevice()) {
  g_managed_key.Set(is_managed_device_ ? "true" : "false");
  if (AnyAppAllowsUsageStats(scope, persisted_data_->GetAppIds(), constants.usage_stats_provider))
    StartEventLogging();
}

Configurator::~Configurator() = default;

void Configurator::StartEventLogging() {
  log_uploader_ = std::make_unique<LogUploader>(
      constants().event_logging_url, persisted_data_,
      base::BindRepeating([this] { return FetcherFactory()->Create(); }));
  const EventLogger::Installation installation = {
      .scope = scope(),
      .cohort = persisted_data_->GetCohort(kUpdaterAppId),
      .is_cloud_managed = IsDeviceCloudEnrolled(),
      .is_managed_device = *IsManagedMachine()};
  telemetry_logger_ = TelemetryLogger::Create(
      std::make_unique<EventLogger>(installation, constants().event_logging_cooldown,
                                    log_uploader_->GetWeakPtr()),
      persisted_data_->GetNextLoggingAttemptTime(), /*flush_when_cooldown_ends=*/false);
}

std::map<std::string, std::string> Configurator::RequestExtras() const {
  const std::string user_id = persisted_data_->GetUserId(kBrowserAppId);
  if (user_id.empty()) return {};
  return {{"user_id", user_id}};
}

std::string Configurator::DownloadPreference() const {
  return policy_service_->DownloadPreference().value_or("");
}

std::optional<bool> Configurator::IsManagedMachine() const {
  return constants().is_machine_managed.value_or(is_managed_device_);
}

base::scoped_refptr<update_client::NetworkFetcherFactory> Configurator::FetcherFactory() {
  if (!fetcher_factory_) {
    NetworkEventCallback on_event;
    if (telemetry_logger_) on_event = base::BindRepeating(&LogNetworkEvent, telemetry_logger_);
    fetcher_factory_ = MakeNetworkFetcherFactory(
        constants(), policy_service_->GetProxyConfiguration(), std::move(on_event));
  }
  return fetcher_factory_;
}

update_client::UpdateClientPersistedDataInterface* Configurator::EnginePersistedData() const {
  return persisted_data_.get();
}

update_client::ProofKey Configurator::ServerProofKey(
    update_client::UpdateServerType server_type) const {
  const std::vector<ProofKey>& keys = constants().proof_keys;
  CHECK(!keys.empty());
  // Server types that have no key of their own use the last key.
  const ProofKey& key = keys[std::min(static_cast<size_t>(server_type), keys.size() - 1)];
  return {key.version, key.der};
}

update_client::UpdaterStateProvider Configurator::GetUpdaterStateProvider() const {
  return base::BindRepeating([](bool is_machine) { return std::map<std::string, std::string>(); });
}

base::scoped_refptr<update_client::ZnxCache> Configurator::PackageCache() const {
  return package_cache_;
}

base::scoped_refptr<update_client::ZnxDownloaderFactory> Configurator::DownloaderFactory() {
  if (!downloader_factory_)
    downloader_factory_ = update_client::MakeZnxDownloaderFactory(FetcherFactory());
  return downloader_factory_;
}

base::scoped_refptr<update_client::UnzipperFactory> Configurator::UnzipperSource() {
  return unzipper_factory_;
}

base::scoped_refptr<update_client::PatcherFactory> Configurator::PatcherSource() {
  return patcher_factory_;
}

update_client::PublisherKeys Configurator::PackagePublisherKeys() const {
  return {constants().publisher_key_hashes, constants().test_publisher_key_hash};
}

base::TimeDelta Configurator::StartupDelay() const {
  return constants().startup_delay * base::RandDouble();
}

base::TimeDelta Configurator::NextCheckDelay() const { return policy_service_->LastCheckPeriod(); }

}  // namespace updater
