#include "lumet/updater/service_impl/offline_install.h"

#include <errno.h>

#include <memory>
#include <optional>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/scoped_temp_dir.h"
#include "base/functional/callback_helpers.h"
#include "base/task/thread_pool.h"
#include "base/values/json_reader.h"
#include "lumet/updater/configurator/ping.h"
#include "lumet/updater/installer/application_installer.h"
#include "lumet/updater/service_impl/components.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

using update_client::InstallerResult;

constexpr int32_t kErrorCreatingTempDir = 60;
constexpr char kDefaultInstallSource[] = "offline";

// Empty where there is none.
std::string ReadSetting(const std::string& settings, std::string_view key) {
  const auto dict = base::JSONReader::ReadDict(settings, base::kJsonParseExtensions);
  const std::string* value = dict ? dict->FindString(key) : nullptr;
  return value ? *value : std::string();
}

// Blocks.
InstallerResult RunInstaller(const AppInstallInfo& app, const OfflineInstaller& installer,
                             const base::RepeatingCallback<bool()>& usage_stats_consent,
                             base::RepeatingCallback<void(int)> progress) {
  base::ScopedTempDir temp_dir;
  if (!temp_dir.CreateUniqueTempDir())
    return {{update_client::ErrorCategory::kInstall, kErrorCreatingTempDir, errno}};
  const std::optional<base::FilePath> data_file =
      WriteInstallerDataToTempFile(temp_dir.GetPath(), installer.install_data);
  if (!installer.install_data.empty() && !data_file) {
    LOG(ERROR) << "Cannot write the install data of " << app.app_id;
    return MakeInstallFailure(kInstallerUnusable);
  }
  return RunApplicationInstaller(app, installer.path, installer.arguments, data_file,
                                 usage_stats_consent.Run(), kInstallerTimeout, std::move(progress));
}

// Belongs to the reply of its installer's run.
class OfflineInstall {
 public:
  OfflineInstall(base::scoped_refptr<Configurator> config,
                 base::scoped_refptr<update_client::UpdateClient> update_client,
                 OfflineInstaller installer, Observer observer)
      : config_(std::move(config)),
        update_client_(std::move(update_client)),
        installer_(std::move(installer)),
        installer_version_(ReadSetting(installer_.install_settings, "installer_version")),
        observer_(std::move(observer)) {}

  static void Start(std::unique_ptr<OfflineInstall> install) {
    AppTurns& turns = install->config_->Turns();
    AppTurns::Change change = {
        .app_id = install->app_id(),
        .registered = install->persisted_data().GetProductVersion(install->app_id()),
        .next = install->installer_version_,
        .heeds_cancel = true};
    turns.Take(std::move(change), base::BindOnce(&OfflineInstall::OnTurn, std::move(install)));
  }

 private:
  static void OnTurn(std::unique_ptr<OfflineInstall> install, AppTurns::TurnOrError turn) {
    install->app_ = install->DescribeApp();
    if (!turn.has_value()) return install->OnInstallerDone({.error = turn.error()});
    install->app_.turn = turn.value();
    base::OnceCallback<InstallerResult()> run = base::BindOnce(
        &RunInstaller, install->app_, install->installer_,
        MakeUsageStatsConsent(*install->config_, install->app_id()),
        base::BindRepeating(&PostProgress, base::SequencedTaskRunner::GetCurrentDefault(),
                            install->weak_factory_.GetWeakPtr()));
    base::ThreadPool::PostTaskAndReplyWithResult(
        FROM_HERE, {base::MayBlock(), base::WithBaseSyncPrimitives()}, std::move(run),
        base::BindOnce(&OfflineInstall::OnInstallerDone, std::move(install)));
  }

  const std::string& app_id() const { return installer_.app_id; }
  PersistedData& persisted_data() const { return *config_->UpdaterPersistedData(); }

  AppInstallInfo DescribeApp() const {
    const PersistedData& data = persisted_data();
    return {config_->scope(),
            app_id(),
            data.GetAP(app_id()),
            installer_.language.empty() ? data.GetLang(app_id()) : installer_.language,
            data.GetBrandCode(app_id()),
            data.GetProductVersion(app_id()),
            data.GetExistenceCheckerPath(app_id())};
  }

  // On the installer's thread, which posts the reply later.
  static void PostProgress(const base::scoped_refptr<base::SequencedTaskRunner>& sequence,
                           const base::WeakPtr<OfflineInstall>& install, int percent) {
    VLOG(4) << "Install progress: " << percent;
    sequence->PostTask(FROM_HERE, base::BindOnce(&OfflineInstall::OnProgress, install, percent));
  }

  void OnProgress(int percent) {
    UpdateState state;
    state.app_id = app_id();
    state.state = UpdateState_State::kInstalling;
    state.install_progress = static_cast<int8_t>(percent);
    observer_.on_state.Run(state);
  }

  void OnInstallerDone(const InstallerResult& result) {
    const bool succeeded = !result.error.is_error();
    // What the installer has registered by itself stays in any case.
    if (succeeded && installer_version_.IsValid()) {
      persisted_data().SetProductVersion(app_id(), installer_version_);
    } else if (succeeded && !persisted_data().IsRegistered(app_id())) {
      persisted_data().SetProductVersion(app_id(), base::Version(kNullVersion));
    }
    ReportFinalState(result);
    VLOG(1) << app_id() << " installation completed: " << result.error.code;
    if (!persisted_data().GetEulaRequired()) SendPing(result.error);
    std::move(observer_.on_result)
        .Run(succeeded ? UpdateService_Result::kSuccess : UpdateService_Result::kInstallFailed);
  }

  void ReportFinalState(const InstallerResult& result) {
    UpdateState state;
    state.app_id = app_id();
    state.state =
        result.error.is_error() ? UpdateState_State::kUpdateError : UpdateState_State::kUpdated;
    state.error_category = update_client::ToCode(result.error.category);
    state.error_code = result.error.code;
    state.extra_code1 = result.error.extra;
    state.installer_text = result.installer_text;
    state.installer_cmd_line = result.installer_cmd_line;
    observer_.on_state.Run(state);
  }

  void SendPing(const update_client::CategorizedError& error) {
    update_client::ZnxComponent component = MakeBareComponent(app_id(), installer_version_);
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

  const base::scoped_refptr<Configurator> config_;
  const base::scoped_refptr<update_client::UpdateClient> update_client_;
  const OfflineInstaller installer_;
  const base::Version installer_version_;
  AppInstallInfo app_;  // As it was before the installer ran.
  Observer observer_;
  base::WeakPtrFactory<OfflineInstall> weak_factory_{this};
};

}  // namespace

void RunOfflineInstall(base::scoped_refptr<Configurator> config,
                       base::scoped_refptr<update_client::UpdateClient> update_client,
                       OfflineInstaller installer, Observer observer) {
  OfflineInstall::Start(std::make_unique<OfflineInstall>(
      std::move(config), std::move(update_client), std::move(installer), std::move(observer)));
}

}  // namespace updater
