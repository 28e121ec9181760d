#include "lumet/updater/roles/app_server.h"

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "base/message_loop/run_loop.h"
#include "base/process/launch.h"
#include "base/task/thread_pool.h"
#include "base/threading/thread_restrictions.h"
#include "base/timer/timer.h"
#include "lumet/updater/app/logging.h"
#include "lumet/updater/history/events.h"
#include "lumet/updater/ipc/refusing_stub.h"
#include "lumet/updater/ipc/update_service_internal_stub.h"
#include "lumet/updater/ipc/update_service_proxy.h"
#include "lumet/updater/ipc/update_service_stub.h"
#include "lumet/updater/legacy/shims.h"
#include "lumet/updater/legacy/tickets.h"
#include "lumet/updater/maintenance/remove_uninstalled_apps_task.h"
#include "lumet/updater/roles/app_uninstall.h"
#include "lumet/updater/roles/exit_codes.h"
#include "lumet/updater/service_impl/services.h"
#include "lumet/updater/setup/setup.h"
#include "lumet/updater/state/activity.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/installed_versions.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "platform/ports/bootstrap.h"

namespace updater {
namespace {

constexpr int kTasksBetweenRotations = 64;
// Whoever has a server started calls it as soon as they find it.
constexpr base::TimeDelta kTimeForFirstCalls = base::Seconds(1);

// What a recovery has left in the prefs is newer than any ticket. But a browser that it had to
// register anew has no more than an id and a version. The ticket then adds the rest, unless it is
// about a copy that is gone.
void ImportTicket(PersistedData* data, const RegistrationRequest& ticket) {
  if (!data->IsRegistered(ticket.app_id)) return data->RegisterApp(ticket);
  if (!data->GetExistenceCheckerPath(ticket.app_id).empty() ||
      GetUninstallPingReason(data->scope(), ticket.existence_checker_path)) {
    return;
  }
  RegistrationRequest rest = ticket;
  rest.version.clear();
  data->RegisterApp(rest);
}

bool ImportLegacyUpdaters(UpdaterScope scope, GlobalPrefs& global) {
  if (global.GetMigratedLegacyUpdaters()) return true;
  const auto data = base::MakeRefCounted<PersistedData>(
      scope, global.GetPrefService(), std::make_unique<ActivityDataService>(scope));
  if (!MigrateLegacyUpdaters(scope, base::BindRepeating(&ImportTicket, data.get()))) return false;
  global.SetMigratedLegacyUpdaters();
  return true;
}

bool SwapInNewVersion(UpdaterScope scope) {
  const int error = NewCurrent(scope, base::Version(GetUpdaterVersion()));
  if (error != 0) VLOG(1) << "SwapInNewVersion failed: " << error;
  return error == 0;
}

// "swapping" is on the disk for as long as "Current" and the active version may disagree.
bool SwapVersions(UpdaterScope scope, GlobalPrefs& global, LocalPrefs& local) {
  global.SetSwapping(true);
  if (!PrefsCommitPendingWrites(global.GetPrefService())) return false;
  if (!ImportLegacyUpdaters(scope, global) || !SwapInNewVersion(scope)) return false;
  global.SetActiveVersion(GetUpdaterVersion());
  global.SetSwapping(false);
  if (!PrefsCommitPendingWrites(global.GetPrefService())) return false;
  local.SetQualified(false);
  PrefsCommitPendingWrites(local.GetPrefService());
  return true;
}

bool TakeOver(UpdaterScope scope, GlobalPrefs& global, LocalPrefs& local) {
  const ActivateStartEvent start;
  Write(start);
  ActivateEndEvent end;
  end.event_id = start.event_id;
  end.activated = SwapVersions(scope, global, local);
  Write(end);
  return end.activated;
}

void RepairLegacyShims(UpdaterScope scope) {
  const std::optional<base::FilePath> admin_tool = GetVordellAdminPath(scope);
  if (!admin_tool || base::PathExists(*admin_tool)) return;
  VLOG(2) << "Reinstalling Vordell shims.";
  InstallLegacyShims(scope);
}

// Otherwise only the start of a process does that, and any user can keep a server alive and
// writing.
void RotateLogs(UpdaterScope scope) {
  InitLogging(scope);
  InitHistoryLogging(scope);
}

// What the version of this process is. The table in app_server.h says what it does then.
enum class VersionState {
  kOlder,      // Older than the active version.
  kCandidate,  // Newer than the active version, but not yet qualified.
  kQualified,  // Allowed to take over: it has qualified, or no other version works.
  kActive,
};

class AppServer final : public App {
  using FirstTask = base::OnceClosure;

  ~AppServer() override = default;

  int Initialize() override {
    // No client has started this one, and the name isn't this user's to take.
    if (WrongUser(updater_scope())) {
      VLOG(0) << kWrongUserMessage;
      return kErrorNoPrefs;
    }
    rotation_runner_ = base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()});
    const VersionState state = FindVersionState();
    if (!is_internal_ && !MayServeApps(state) && StartActiveServer()) return kErrorServerIdle;
    // Before anything that it may have to wait for, so that there is one live server for a name,
    // and its clients wait there with it.
    if (!TakeName()) return kErrorServerIdle;
    first_task_ = ModeCheck(state);
    return 0;
  }

  static bool MayServeApps(VersionState state) {
    return state == VersionState::kActive || state == VersionState::kQualified;
  }

  VersionState FindVersionState() {
    active_ = ReadActiveVersion(updater_scope());
    const base::Version own(GetUpdaterVersion());
    VLOG(2) << "This version: " << own << ", active version: " << active_.version;
    if (own < active_.version) return VersionState::kOlder;
    if (own == active_.version && active_.is_settled) return VersionState::kActive;
    // One that has begun to take over, or was disturbed later, does it again.
    if (own == active_.version || active_.program.empty()) return VersionState::kQualified;
    const base::scoped_refptr<LocalPrefs> local = CreateLocalPrefs(updater_scope());
    return local && local->GetQualified() ? VersionState::kQualified : VersionState::kCandidate;
  }

  // Both versions have one name. Whoever starts the launcher of this one must not keep the clients
  // of all others from being served.
  bool StartActiveServer() {
    const base::CommandLine command =
        MakeUpdaterCommandLine(active_.program, kServerSwitch, updater_scope());
    VLOG(1) << "Starting the active version: " << command.GetCommandLineString();
    return base::LaunchProcess(command).IsValid();
  }

  bool TakeName() {
    const platform::BootstrapResult result = platform::BootstrapCheckIn(address_.Name(), &port_);
    if (result == platform::BootstrapResult::kSuccess) return true;
    if (result == platform::BootstrapResult::kNameInUse) {
      VLOG(1) << "Another server has the name " << address_.Name() << ".";
    } else {
      LOG(ERROR) << "Cannot take the name " << address_.Name() << ": " << result;
    }
    return false;
  }

  FirstTask ModeCheck(VersionState state) {
    VLOG(2) << "ModeCheck";
    // Only if the active version can't be started.
    if (!is_internal_ && !MayServeApps(state)) return Serve(MakeInactiveUpdateService());
    if (state == VersionState::kOlder) return FirstTaskOfOlderVersion();
    if (state == VersionState::kCandidate) return FirstTaskOfCandidate();
    if (state == VersionState::kActive && is_internal_) return FirstTaskOfActiveVersion(nullptr);

    base::scoped_refptr<GlobalPrefs> global = CreateGlobalPrefsUnlessUninstalled(updater_scope());
    if (!global) return FailWith(kErrorNoPrefs);
    // Another version may have taken over meanwhile. Its server is the next that clients start.
    state = FindVersionState();
    if (!MayServeApps(state)) return FailWith(kErrorServerIdle);
    if (state == VersionState::kQualified) {
      const base::scoped_refptr<LocalPrefs> local = CreateLocalPrefs(updater_scope());
      if (!local) return FailWith(kErrorNoPrefs);
      if (!TakeOver(updater_scope(), *global, *local)) return FailWith(kErrorFailedToSwap);
    }
    RepairLegacyShims(updater_scope());
    RepairWakeJob(updater_scope());
    return FirstTaskOfActiveVersion(std::move(global));
  }

  FirstTask FailWith(int exit_code) {
    return base::BindOnce(&AppServer::RefuseFirstClient, this, exit_code);
  }

  FirstTask FirstTaskOfOlderVersion() {
    // Not before clients find the active version without it.
    uninstalls_self_ = active_.is_settled;
    return Serve(MakeInactiveInternalService());
  }

  FirstTask FirstTaskOfCandidate() {
    base::scoped_refptr<LocalPrefs> local = CreateLocalPrefs(updater_scope());
    if (!local) return FailWith(kErrorNoPrefs);
    Configure(local);
    return Serve(MakeQualifyingInternalService(config_, std::move(local),
                                               base::BindRepeating(&MigrateLegacyUpdaters),
                                               base::BindOnce(&AppServer::OnNotQualified, this)));
  }

  // Another release may fare better. Or each that can't qualify would stay, and ask every hour.
  void OnNotQualified() {
    const base::ScopedAllowBlocking allow_blocking;
    uninstalls_self_ = IsInstalledBesides(updater_scope(), base::Version(GetUpdaterVersion()));
  }

  FirstTask FirstTaskOfActiveVersion(base::scoped_refptr<GlobalPrefs> global) {
    if (is_internal_) {
      return Serve(MakeInternalService(base::BindRepeating(
          &UpdateServiceProxyFerryImpl::Create, updater_scope(), base::TimeDelta::Max())));
    }
    // Any user can have it started. So no more starts count than the hourly job makes, or that user
    // would have an updater remove itself that waits for its first application.
    if (global->IsFirstServerOfHour()) server_starts_ = global->CountServerStarts();
    global->KeepCopy();
    global->NotifyWhenWanted(base::BindOnce(&AppServer::OnPrefsWanted, this));
    global_prefs_ = global;
    Configure(std::move(global));
    apps_in_copy_ = config_->UpdaterPersistedData()->GetAppIds();
    return Serve(MakeUpdateService(config_, base::BindRepeating(&MigrateLegacyUpdaters)));
  }

  void Configure(base::scoped_refptr<UpdaterPrefs> prefs) {
    config_ = base::MakeRefCounted<Configurator>(std::move(prefs), constants_, updater_scope());
  }

  FirstTask Serve(base::scoped_refptr<UpdateService> service) {
    return base::BindOnce(&AppServer::ActiveDuty, this, std::move(service));
  }
  FirstTask Serve(base::scoped_refptr<UpdateServiceInternal> service) {
    return base::BindOnce(&AppServer::ActiveDutyInternal, this, std::move(service));
  }

  void FirstTaskRun() override { std::move(first_task_).Run(); }

  void ActiveDuty(base::scoped_refptr<UpdateService> service) {
    service_ = service;
    stub_.emplace(std::move(service), updater_scope(),
                  base::BindRepeating(&AppServer::TaskStarted, this),
                  base::BindRepeating(&AppServer::TaskCompleted, this), std::move(port_));
    StartIdleTimer();
  }

  void ActiveDutyInternal(base::scoped_refptr<UpdateServiceInternal> service) {
    internal_stub_.emplace(std::move(service), updater_scope(),
                           base::BindRepeating(&AppServer::TaskStarted, this),
                           base::BindRepeating(&AppServer::TaskCompleted, this), std::move(port_),
                           base::BindRepeating(&AppServer::StopServing, this, 0));
    StartIdleTimer();
  }

  void StartIdleTimer() {
    idle_timer_.Start(FROM_HERE, constants_.server_idle_timeout,
                      base::BindOnce(&AppServer::OnIdleTimeout, base::Unretained(this)));
  }

  // Only the first client: its next attempt then starts a new server, which may fare better.
  void RefuseFirstClient(int exit_code) {
    const auto stop = base::BindRepeating(&AppServer::StopServing, this, exit_code);
    refusing_stub_.emplace(address_, std::move(port_), stop);
    idle_timer_.Start(FROM_HERE, constants_.server_task_completion_delay, stop);
  }

  void TaskStarted() {
    ++tasks_running_;
    VLOG(2) << "TaskStarted. Count: " << tasks_running_;
    if (++tasks_since_rotation_ < kTasksBetweenRotations) return;
    tasks_since_rotation_ = 0;
    rotation_runner_->PostTask(FROM_HERE, base::BindOnce(&RotateLogs, updater_scope()));
  }

  // A task counts a while longer, since its caller often has another.
  void TaskCompleted() {
    base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
        FROM_HERE, base::BindOnce(&AppServer::OnDelayedTaskComplete, this),
        constants_.server_task_completion_delay);
  }

  void OnDelayedTaskComplete() {
    --tasks_running_;
    VLOG(2) << "TaskCompleted. Count: " << tasks_running_;
    if (tasks_running_ == 0) StopServing(0);
  }

  void OnIdleTimeout() {
    if (tasks_running_ == 0) {
      VLOG(2) << "Server is idle.";
      return StopServing(kErrorServerIdle);
    }
    // It must not learn too late that it has qualified, or that another version is active now, nor
    // what has changed about the machine. Any user could keep it from that with their calls.
    if (internal_stub_) internal_stub_->Retire(base::BindOnce(&AppServer::StopServing, this, 0));
    if (stub_) {
      stub_->Retire(Retirement::kAfterWaitingCalls,
                    base::BindOnce(&AppServer::StopWithWorkUnfinished, this));
    }
  }

  // Some other process has to change the prefs, or a newer version to take over.
  void OnPrefsWanted() {
    VLOG(1) << "Another process waits for the prefs.";
    base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
        FROM_HERE, base::BindOnce(&AppServer::RetireSoon, this), kTimeForFirstCalls);
  }

  void RetireSoon() {
    if (!stub_) return;
    idle_timer_.Stop();
    config_->app_locks().StopWaiting();
    stub_->Retire(Retirement::kSoon, base::BindOnce(&AppServer::StopWithWorkUnfinished, this));
  }

  // What untrusted peers have begun is neither finished nor taken apart: it ends with the process.
  void StopWithWorkUnfinished() {
    static auto& kept = *new base::scoped_refptr<UpdateService>;
    kept = std::move(service_);
    StopServing(0);
  }

  // A call that slipped in among the last tasks would be left half done. So nothing arrives any
  // more, and its caller turns to the next server.
  void StopServing(int exit_code) {
    idle_timer_.Stop();
    stub_.reset();
    internal_stub_.reset();
    refusing_stub_.reset();
    service_ = nullptr;
    Shutdown(exit_code);
  }

  void Uninitialize() override {
    if (config_) {
      FlushTelemetry();
      PrefsCommitPendingWrites(config_->PrefStore());
      // Not every time: a loss of power may break what was written last, and that would be both.
      if (global_prefs_ && config_->UpdaterPersistedData()->GetAppIds() != apps_in_copy_)
        global_prefs_->KeepCopy();
      if (!is_internal_) UninstallIfUnused();
      global_prefs_ = nullptr;
      config_ = nullptr;
    }
    if (!uninstalls_self_) return;
    VLOG(1) << "Uninstalling version " << GetUpdaterVersion();
    UninstallThisVersion(updater_scope());
  }

  void FlushTelemetry() {
    if (!config_->TelemetryLoggerRef()) return;
    base::RunLoop loop;
    config_->TelemetryLoggerRef()->Flush(loop.QuitClosure());
    loop.Run();
  }

  // The child waits for the global prefs, and then decides again.
  void UninstallIfUnused() {
    if (!ShouldUninstall(*config_, server_starts_)) return;
    const std::optional<base::FilePath> program = GetUpdaterExecutablePath(updater_scope());
    if (!program) return;
    const base::CommandLine command =
        MakeUpdaterCommandLine(*program, kUninstallIfUnusedSwitch, updater_scope());
    VLOG(2) << "Launching uninstall command: " << command.GetCommandLineString();
    if (!base::LaunchProcess(command).IsValid())
      VLOG(2) << "Invalid process launching command: " << command.GetCommandLineString();
  }

  const ExternalConstants& constants_ = GetExternalConstants();
  const bool is_internal_ =
      base::CommandLine::ForCurrentProcess()->GetSwitchValueASCII("service") == "update-internal";
  const ServerAddress address_ = {updater_scope(), is_internal_ ? ServerAddress::Service::kInternal
                                                                : ServerAddress::Service::kPublic};
  // Has that address's name, until a stub takes it over.
  base::ScopedMachReceiveRight port_;
  ActiveVersion active_;

  FirstTask first_task_;
  // Over the global prefs for the active public server, over the local ones for a candidate, and
  // otherwise null.
  base::scoped_refptr<Configurator> config_;
  base::scoped_refptr<GlobalPrefs> global_prefs_;  // Null unless this is the active public server.
  std::vector<std::string> apps_in_copy_;
  int server_starts_ = 0;  // Stays 0 if this start doesn't count.
  bool uninstalls_self_ = false;

  base::scoped_refptr<UpdateService> service_;  // Null unless this is a public server.
  std::optional<UpdateServiceStub> stub_;
  std::optional<UpdateServiceInternalStub> internal_stub_;
  std::optional<RefusingStub> refusing_stub_;
  base::OneShotTimer idle_timer_;
  int tasks_running_ = 0;
  int tasks_since_rotation_ = 0;
  // One at a time: a caller can lock the log, and each would hold a worker up for a second.
  base::scoped_refptr<base::SequencedTaskRunner> rotation_runner_;
};

}  // namespace

base::scoped_refptr<App> MakeAppServer() { return base::MakeRefCounted<AppServer>(); }

}  // namespace updater
