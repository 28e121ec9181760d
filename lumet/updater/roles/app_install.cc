#include "lumet/updater/roles/app_install.h"

#include <iomanip>
#include <optional>
#include <string>
#include <utility>

#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "base/task/bind_post_task.h"
#include "base/task/thread_pool.h"
#include "base/threading/thread_restrictions.h"
#include "components/update_client/update_client.h"
#include "lumet/updater/configurator/ping.h"
#include "lumet/updater/configurator/ping_configurator.h"
#include "lumet/updater/history/events.h"
#include "lumet/updater/installer/app_lock.h"
#include "lumet/updater/ipc/update_service_internal_proxy.h"
#include "lumet/updater/ipc/update_service_proxy.h"
#include "lumet/updater/roles/exit_codes.h"
#include "lumet/updater/roles/final_state.h"
#include "lumet/updater/roles/setup_lock.h"
#include "lumet/updater/setup/setup.h"
#include "lumet/updater/state/persisted_data.h"
#include "lumet/updater/state/prefs.h"
#include "lumet/updater/tag/tag.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/installed_versions.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

const base::CommandLine& ThisCommandLine() { return *base::CommandLine::ForCurrentProcess(); }

// Returns a new sequence on the thread pool. The prefs and the update engine can only be used on a
// sequence.
base::scoped_refptr<base::SequencedTaskRunner> NewSequence() {
  return base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()});
}

// Stores in the prefs that this version is the active one, and sets "swapping". When the background
// process of this version starts, it finds "swapping" set, and completes the change (see
// `SwapVersions` in app_server.cc).
void ActivateThisVersion(GlobalPrefs& prefs) {
  const ActivateStartEvent start;
  Write(start);
  prefs.SetActiveVersion(GetUpdaterVersion());
  prefs.SetSwapping(true);
  ActivateEndEvent end;
  end.event_id = start.event_id;
  end.activated = PrefsCommitPendingWrites(prefs.GetPrefService());
  Write(end);
}

// Installs this version and makes it the active one. Called if no other version works.
//
// Another process may be uninstalling the updater at the moment, and would also delete this
// version. That process keeps the global prefs open until it has finished, and only one process at
// a time can have them open. So this function opens them before it installs anything.
int InstallAndActivate(UpdaterScope scope) {
  const base::scoped_refptr<GlobalPrefs> prefs = CreateGlobalPrefsInternal(scope);
  const bool is_eula_required = ThisCommandLine().HasSwitch("eularequired");
  // An installation that has failed before any version became active may have left "eula_required"
  // in the prefs. So it is also written if this installation doesn't require the agreement.
  if (prefs && (is_eula_required || prefs->GetActiveVersion() == "0")) {
    // Write this to the disk before `DoSetup` creates the hourly job. If this process is killed
    // after that, the job starts the new version. Without this pref, the new version would ask the
    // update server before a user has accepted the license agreement.
    base::MakeRefCounted<PersistedData>(scope, prefs->GetPrefService(), nullptr)
        ->SetEulaRequired(is_eula_required);
    PrefsCommitPendingWrites(prefs->GetPrefService());
  }
  const int error = DoSetup(scope);
  if (error == 0 && prefs) ActivateThisVersion(*prefs);
  return error;
}

void SendPing(UpdaterScope scope, int exit_code, base::OnceClosure done) {
  const auto client =
      update_client::CreateUpdateClient(CreatePingConfigurator(GetExternalConstants(), scope));
  client->SendPing(
      MakeBareComponent(kUpdaterAppId, base::Version(GetUpdaterVersion())),
      {.event_type = kEventInstall, .event_result = kEventFailed, .error_code = exit_code},
      base::BindOnce([client](base::OnceClosure done,
                              update_client::UpdateClientError) { std::move(done).Run(); },
                     std::move(done)));
}

bool IsRunByInstallerOf(UpdaterScope scope, const std::string& app_id) {
  const base::ScopedAllowBlocking allow_blocking;
  return AppLock::IsInherited(scope, app_id);
}

class AppInstall final : public App {
  ~AppInstall() override = default;

  int Initialize() override {
    error_ = setup_lock_.Acquire(updater_scope());
    if (error_ == 0) error_ = RepairActiveVersion();
    return 0;
  }

  // Repairs the active version if its files have the wrong modes or owners. Then runs its program,
  // to find out whether it can still be started. If it can't, sets `has_dead_active_version_`, and
  // this version takes the place of the active one. Without this check, this process would wait for
  // minutes for an answer from a program that can't run.
  //
  // A program that works can fail this check, too, for example if the kernel kills it because there
  // is too little memory. Then this version takes its place nevertheless. If the replaced version
  // is newer than this one, the hourly job tests it again, and makes it the active version again.
  int RepairActiveVersion() {
    const ActiveVersion active = ReadActiveVersion(updater_scope());
    if (active.program.empty()) return 0;
    const int error = RepairVersion(updater_scope(), active.version);
    // An uninstaller may just have deleted the active version. Then there is nothing to repair.
    if (!base::PathExists(active.program)) return 0;
    has_dead_active_version_ =
        error == kErrorFailedToPrepareBundle ||
        (error == 0 && TestUpdater(updater_scope(), active.program) == kCannotBeLoaded);
    if (!has_dead_active_version_) return error;
    LOG(WARNING) << active.program << " can't be started any more. This version takes its place.";
    return 0;
  }

  void FirstTaskRun() override {
    if (error_ != 0) return Fail(error_);
    TagParsingResult tag = GetTagArgs();
    const std::optional<std::string> app_id = GetAppIdFromSwitch("app-id");
    if (tag.error != ErrorCode::kSuccess || !app_id) return Fail(kErrorTagParsing);
    tag_ = std::move(tag.tag_args);
    app_id_ = tag_ && !tag_->apps.empty() ? tag_->apps.front().app_id : *app_id;
    if (has_dead_active_version_) return OnActiveVersion(base::Version());
    ReconnectUpdateService();
    service_->GetVersion(base::BindOnce(&AppInstall::OnActiveVersion, this));
  }

  void OnActiveVersion(const base::Version& version) {
    if (version.IsValid()) {
      VLOG(1) << "Active version: " << version.GetString();
      if (version >= base::Version(GetUpdaterVersion())) return RepairInstallation();
    }
    if (version.IsValid()) {
      return InstallCandidate(updater_scope(),
                              base::BindOnce(&AppInstall::OnCandidateInstalled, this));
    }
    NewSequence()->PostTaskAndReplyWithResult(FROM_HERE,
                                              base::BindOnce(&InstallAndActivate, updater_scope()),
                                              base::BindOnce(&AppInstall::WakeNewVersion, this));
  }

  // Creates the hourly job again if it is missing. The active version's background process does
  // that too, but only when it starts.
  void RepairInstallation() {
    NewSequence()->PostTaskAndReplyWithResult(
        FROM_HERE, base::BindOnce(&RepairWakeJob, updater_scope()),
        base::BindOnce(&AppInstall::OnInstallationRepaired, this));
  }

  void OnInstallationRepaired(int error) {
    if (error != 0) return Fail(error);
    InstallRequestedApp();
  }

  void OnCandidateInstalled(int error) {
    if (error != 0) return Fail(error);
    RegisterSelf();
  }

  void WakeNewVersion(int error) {
    if (error != 0) return Fail(error);
    CreateUpdateServiceInternalProxy(updater_scope())
        ->Hello(base::BindOnce(&AppInstall::OnNewVersionAwake, this));
  }

  void OnNewVersionAwake() {
    ReconnectUpdateService();
    RegisterSelf();
  }

  void RegisterSelf() {
    service_->RegisterApp({.app_id = kUpdaterAppId, .version = GetUpdaterVersion()},
                          base::BindOnce(&AppInstall::OnSelfRegistered, this));
  }

  void OnSelfRegistered(int result) {
    if (result == kRegistrationSuccess) return InstallRequestedApp();
    VLOG(2) << "Updater registration failed: " << result;
    Fail(kErrorRegistrationFailed);
  }

  void InstallRequestedApp() {
    if (app_id_.empty() || ThisCommandLine().HasSwitch("offlinedir")) return Shutdown(0);
    if (IsRunByInstallerOf(updater_scope(), app_id_))
      return FinishInstall(UpdateService_Result::kUpdateInProgress);
    RegistrationRequest registration = {.app_id = app_id_, .version = kNullVersion};
    if (const std::optional<AppArgs> app = GetAppArgs(app_id_)) registration.ap = app->ap;
    if (tag_) {
      registration.brand_code = tag_->brand_code;
      registration.install_id = tag_->installation_id;
    }
    service_->Install(registration, GetDecodedInstallDataFromAppArgs(app_id_),
                      GetInstallDataIndexFromAppArgs(app_id_), UpdateService_Priority::kForeground,
                      tag_ ? tag_->language : "", base::BindRepeating(&AppInstall::OnState, this),
                      base::BindOnce(&AppInstall::FinishInstall, this));
  }

  void OnState(const UpdateState& state) { final_state_.Note(state); }

  // Logs the reason for a failure. The log record also goes to standard error. The log file alone
  // isn't enough: if no application is registered, the updater uninstalls itself, and deletes the
  // log file.
  void FinishInstall(UpdateService_Result result) {
    result = final_state_.Judge(result);
    const UpdateState& last = final_state_.last();
    LOG_IF(ERROR, result != UpdateService_Result::kSuccess)
        << "Installing " << std::quoted(app_id_) << " failed: " << result << ", error category "
        << last.error_category << ", error code " << last.error_code << ", extra code "
        << last.extra_code1 << ".";
    Shutdown(static_cast<int>(result));
  }

  // Reports the failure through `UpdateClient::SendPing`, and then ends the role with `exit_code`.
  // With the present value of `kUpdaterServerType`, `SendPing` sends nothing to the update server.
  void Fail(int exit_code) {
    NewSequence()->PostTask(
        FROM_HERE, base::BindOnce(&SendPing, updater_scope(), exit_code,
                                  base::BindPostTaskToCurrentDefault(
                                      base::BindOnce(&AppInstall::Shutdown, this, exit_code))));
  }

  void ReconnectUpdateService() {
    service_ = UpdateServiceProxyFerryImpl::Create(updater_scope(), connection_timeout_);
  }

  const base::TimeDelta connection_timeout_ =
      GetExternalConstants().install_server_connection_timeout;
  SetupLock setup_lock_;
  int error_ = 0;  // What `Initialize` has found, or 0.
  bool has_dead_active_version_ = false;
  std::optional<TagArgs> tag_;
  std::string app_id_;
  base::scoped_refptr<UpdateService> service_;
  FinalState final_state_;
};

class AppUpdate final : public App {
  ~AppUpdate() override = default;

  int Initialize() override { return setup_lock_.Acquire(updater_scope()); }

  void FirstTaskRun() override {
    InstallCandidate(updater_scope(), base::BindOnce(&AppUpdate::Shutdown, this));
  }

  SetupLock setup_lock_;
};

}  // namespace

base::scoped_refptr<App> MakeAppInstall() { return base::MakeRefCounted<AppInstall>(); }
base::scoped_refptr<App> MakeAppUpdate() { return base::MakeRefCounted<AppUpdate>(); }

}  // namespace updater
