#include <errno.h>

#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/scoped_temp_dir.h"
#include "base/functional/callback_helpers.h"
#include "base/task/thread_pool.h"
#include "base/values/json_reader.h"
#include "lumet/updater/configurator/ping.h"
#include "lumet/updater/installer/application_installer.h"
#include "lumet/updater/service_impl/engine_reports.h"
#include "lumet/updater/service_impl/installs.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

using update_client::InstallerResult;

constexpr int32_t kErrorCreatingTempDir = 60;
constexpr char kDefaultInstallSource[] = "offline";

// Returns the string with this key in the JSON text `settings`, or an empty string if there is
// none.
std::string ReadSetting(const std::string& settings, std::string_view key) {
  const auto dict = base::JSONReader::ReadDict(settings, base::kJsonParseExtensions);
  const std::string* value = dict ? dict->FindString(key) : nullptr;
  return value ? *value : std::string();
}

// Runs the installer, and blocks until it has finished.
InstallerResult RunInstaller(const AppInstallInfo& app, const OfflineInstaller& installer,
                             const base::RepeatingCallback<bool()>& usage_stats_consent,
                             const base::RepeatingCallback<void(int)>& progress) {
  base::ScopedTempDir temp_dir;
  if (!temp_dir.CreateUniqueTempDir())
    return {{update_client::ErrorCategory::kInstall, kErrorCreatingTempDir, errno}};
  return RunInstallerWithData(app, installer.path, installer.arguments, installer.install_data,
                              temp_dir.GetPath(), usage_stats_consent.Run(), progress);
}

class OfflineInstall final : public RunningInstall {
 public:
  OfflineInstall(base::scoped_refptr<Configurator> config,
                 base::scoped_refptr<update_client::UpdateClient> update_client,
                 OfflineInstaller installer)
      : RunningInstall(std::move(config), std::move(update_client), installer.app_id),
        installer_(std::move(installer)),
        installer_version_(ReadSetting(installer_.install_settings, "installer_version")) {}

  void Cancel() override { is_cancelled_ = true; }

 private:
  ~OfflineInstall() override = default;

  void WaitUntilAppIsFree() override {
    VLOG(1) << "RunInstallerImpl: " << app_id_;
    if (is_cancelled_) return OnWaitEnded(Categorize(update_client::ServiceError::kCancelled));
    if (!IsAllowed()) return;
    config_->app_locks().Take({.app_id = app_id_,
                               .registered = persisted_data().GetProductVersion(app_id_),
                               .next = installer_version_,
                               .heeds_cancel = true},
                              base::BindOnce(&OfflineInstall::OnWaitEnded, this));
  }

  void OnWaitEnded(AppLocks::LockOrError lock) {
    app_ = DescribeApp();
    if (!lock.has_value()) return OnInstalled({.error = lock.error()});
    app_.lock = lock.value();
    Run();
  }

  AppInstallInfo DescribeApp() const {
    const PersistedData& data = persisted_data();
    return {config_->scope(),
            app_id_,
            data.GetAP(app_id_),
            installer_.language.empty() ? data.GetLang(app_id_) : installer_.language,
            data.GetBrandCode(app_id_),
            data.GetProductVersion(app_id_),
            data.GetExistenceCheckerPath(app_id_)};
  }

  void Run() {
    base::OnceCallback<InstallerResult()> run = base::BindOnce(
        &RunInstaller, app_, installer_, MakeUsageStatsConsent(*config_, app_id_),
        base::BindRepeating(&PostProgress, base::SequencedTaskRunner::GetCurrentDefault(),
                            GetWeakPtr()));
    base::ThreadPool::PostTaskAndReplyWithResult(
        FROM_HERE, {base::MayBlock(), base::WithBaseSyncPrimitives()}, std::move(run),
        base::BindOnce(&OfflineInstall::OnInstalled, this));
  }

  // Runs on the installer's thread. The result of the installer is posted from the same thread
  // later, so it arrives after all progress reports.
  static void PostProgress(const base::scoped_refptr<base::SequencedTaskRunner>& sequence,
                           const base::WeakPtr<RunningInstall>& install, int percent) {
    VLOG(4) << "Install progress: " << percent;
    sequence->PostTask(FROM_HERE,
                       base::BindOnce(&OfflineInstall::ReportProgress, install, percent));
  }

  void OnInstalled(const InstallerResult& result) {
    const bool succeeded = !result.error.is_error();
    // An installer can register the application itself. If `install_settings` contains no version,
    // the version that the installer has registered is kept.
    if (succeeded && installer_version_.IsValid()) {
      persisted_data().RegisterApp({.app_id = app_id_, .version = installer_version_.GetString()});
    } else if (succeeded && !persisted_data().IsRegistered(app_id_)) {
      persisted_data().RegisterApp({.app_id = app_id_, .version = kNullVersion});
    }
    observer_.on_state.Run(MakeFinalState(app_id_, result));
    VLOG(1) << app_id_ << " installation completed: " << result.error.code;
    if (!persisted_data().GetEulaRequired()) SendPing(result.error);
    Complete(succeeded ? UpdateService_Result::kSuccess : UpdateService_Result::kInstallFailed);
  }

  void SendPing(const update_client::CategorizedError& error) {
    update_client::ZnxComponent component = MakeBareComponent(app_id_, installer_version_);
    component.ap = app_.ap;
    component.brand = app_.brand;
    component.lang = installer_.language;
    component.install_source = ReadSetting(installer_.install_settings, "installsource");
    if (component.install_source.empty()) component.install_source = kDefaultInstallSource;
    update_client_->SendPing(component,
                             {.event_type = kEventInstall,
                              .event_result = error.is_error() ? kEventFailed : kEventSucceeded,
                              .error_category = error.category,
                              .error_code = error.code,
                              .extra_code1 = error.extra},
                             base::DoNothing());
  }

  const OfflineInstaller installer_;
  const base::Version installer_version_;
  bool is_cancelled_ = false;
  AppInstallInfo app_;  // The state of the application before the installer ran.
};

}  // namespace

base::scoped_refptr<RunningInstall> MakeOfflineInstall(
    base::scoped_refptr<Configurator> config,
    base::scoped_refptr<update_client::UpdateClient> update_client, OfflineInstaller installer) {
  return base::MakeRefCounted<OfflineInstall>(std::move(config), std::move(update_client),
                                              std::move(installer));
}

}  // namespace updater
