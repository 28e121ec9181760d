#include "lumet/updater/roles/app_server.h"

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
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/installed_versions.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "platform/ports/bootstrap.h"

namespace updater {
namespace {

constexpr int kTasksBetweenRotations = 64;
// When another process waits for the global prefs, this process goes on serving clients for this
// long before it begins to exit. So clients that have just started this process can make their
// first calls.
constexpr base::TimeDelta kTimeForFirstCalls = base::Seconds(1);

// Registers the application that a ticket of the legacy updater describes (see legacy/tickets.h).
// A ticket stays on the disk when its application is deleted. Such a ticket is ignored.
//
// If the application is registered already, its record is newer than the ticket, and isn't changed.
// There is one exception: a recovery may have registered a browser with only an id and a version.
// Then the other values are taken from the ticket.
void ImportTicket(PersistedData* data, const RegistrationRequest& ticket) {
  if (GetUninstallPingReason(data->scope(), ticket.existence_checker_path)) return;
  if (!data->IsRegistered(ticket.app_id)) return data->RegisterApp(ticket);
  if (!data->GetExistenceCheckerPath(ticket.app_id).empty()) return;
  RegistrationRequest rest = ticket;
  rest.version.clear();
  data->RegisterApp(rest);
}

bool ImportLegacyUpdaters(GlobalPrefs& global, PersistedData& data) {
  if (global.GetMigratedLegacyUpdaters()) return true;
  if (!MigrateLegacyUpdaters(data.scope(), base::BindRepeating(&ImportTicket, &data))) return false;
  global.SetMigratedLegacyUpdaters();
  return true;
}

bool SwapInNewVersion(UpdaterScope scope) {
  const int error = NewCurrent(scope, base::Version(GetUpdaterVersion()));
  if (error != 0) VLOG(1) << "SwapInNewVersion failed: " << error;
  return error == 0;
}

// Makes this version the active one, by changing the link "Current" and the prefs. While these two
// may disagree, "swapping" is true in the prefs file. If this process is killed during that time,
// the next background process repeats all steps.
bool SwapVersions(UpdaterScope scope, GlobalPrefs& global, LocalPrefs& local) {
  global.SetSwapping(true);
  if (!PrefsCommitPendingWrites(global.GetPrefService())) return false;
  const auto data =
      base::MakeRefCounted<PersistedData>(scope, global.GetPrefService(), /*activity=*/nullptr);
  if (!ImportLegacyUpdaters(global, *data) || !SwapInNewVersion(scope)) return false;
  // `UpdateAll` fails if the updater itself isn't registered. The installer registers it only after
  // this process has started, and may be killed before that.
  if (!data->IsRegistered(kUpdaterAppId))
    data->RegisterApp({.app_id = kUpdaterAppId, .version = GetUpdaterVersion()});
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

// Begins new log files if the current ones have grown too large. Usually this happens at the start
// of a process. But any user can call this process again and again before it ends, and each call is
// logged. So the process has to do it later as well, or the logs would fill the disk.
void RotateLogs(UpdaterScope scope) {
  InitLogging(scope);
  InitHistoryLogging(scope);
}

// The state of this process's version. The table in app_server.h shows what the process does in
// each state.
enum class VersionState {
  kOlder,      // Older than the active version.
  kCandidate,  // Newer than the active version, and not yet tested.
  kQualified,  // Becomes the active version now.
  kActive,
};

class AppServer final : public App {
  using FirstTask = base::OnceClosure;

  ~AppServer() override = default;

  int Initialize() override {
    // The launcher always starts this role as the right user. If the user is wrong, a person has
    // started this process by hand. It must not publish the service's port.
    if (WrongUser(updater_scope())) {
      VLOG(0) << kWrongUserMessage;
      return kErrorNoPrefs;
    }
    rotation_runner_ = base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()});
    const VersionState state = FindVersionState();
    if (!is_internal_ && !MayServeApps(state) && StartActiveServer()) return kErrorServerIdle;
    // Publishes the port before this process waits for anything, such as the prefs. If another
    // process has published the port already, this process ends. So each service has only one
    // process, and all clients wait for that process.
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
    // If this version is the active one, `is_settled` is false here. Usually "--install" has just
    // chosen this version. `kQualified` makes this process carry out all steps by which a version
    // becomes active.
    if (own == active_.version || active_.program.empty()) return VersionState::kQualified;
    const base::scoped_refptr<LocalPrefs> local = CreateLocalPrefs(updater_scope());
    return local && local->GetQualified() ? VersionState::kQualified : VersionState::kCandidate;
  }

  // Starts the background process of the active version, and returns whether that has worked.
  //
  // All versions use the same port for the public service, and any user can run the launcher of any
  // version. If another version published the port, clients couldn't reach the active version any
  // more. So this version starts the active version's process instead.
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
      VLOG(1) << "Another process already offers the service " << address_.Name();
    } else {
      LOG(ERROR) << "Cannot publish the port " << address_.Name() << ": " << result;
    }
    return false;
  }

  FirstTask ModeCheck(VersionState state) {
    VLOG(2) << "ModeCheck";
    // This version must not serve applications. `Initialize` has therefore tried to start the
    // process of the active version, but `StartActiveServer` has failed. So this process offers the
    // public service itself, and refuses to do any work.
    if (!is_internal_ && !MayServeApps(state)) return Serve(MakeInactiveUpdateService());
    if (state == VersionState::kOlder) return FirstTaskOfOlderVersion();
    if (state == VersionState::kCandidate) return FirstTaskOfCandidate();
    if (state == VersionState::kActive && is_internal_) return FirstTaskOfActiveVersion(nullptr);

    base::scoped_refptr<GlobalPrefs> global = CreateGlobalPrefsUnlessUninstalled(updater_scope());
    if (!global) return FailWith(kErrorNoPrefs);
    // Another version may have become active while this process waited for the prefs. Then this
    // process closes the connection of its first client. The client tries again, which starts the
    // process of the active version.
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
    // If `is_settled` is false, the link "Current" may still point to this version. If this version
    // were deleted now, clients would find no updater.
    uninstalls_self_ = active_.is_settled;
    return Serve(MakeInactiveInternalService());
  }

  FirstTask FirstTaskOfCandidate() {
    // The test of a candidate sends requests to the update server. So it has to wait until a user
    // has accepted the license agreement. Each hourly job starts the candidate again, and so finds
    // out whether that has happened.
    if (active_.needs_eula) return Serve(MakeInactiveInternalService());
    base::scoped_refptr<LocalPrefs> local = CreateLocalPrefs(updater_scope());
    if (!local) return FailWith(kErrorNoPrefs);
    Configure(local);
    return Serve(MakeQualifyingInternalService(config_, std::move(local),
                                               base::BindRepeating(&MigrateLegacyUpdaters),
                                               base::BindOnce(&AppServer::OnNotQualified, this)));
  }

  // Runs when the test of this version has failed. If a newer version is installed, which may work
  // on this machine, this version is deleted when the process ends. Otherwise versions that don't
  // work would pile up, and each would send requests to the update server every hour.
  void OnNotQualified() {
    const base::ScopedAllowBlocking allow_blocking;
    uninstalls_self_ = IsInstalledBesides(updater_scope(), base::Version(GetUpdaterVersion()));
  }

  FirstTask FirstTaskOfActiveVersion(base::scoped_refptr<GlobalPrefs> global) {
    if (is_internal_) {
      return Serve(MakeInternalService(base::BindRepeating(
          &UpdateServiceProxyFerryImpl::Create, updater_scope(), base::TimeDelta::Max())));
    }
    // The updater uninstalls itself after 25 starts of this process if no application has ever been
    // registered. But any user can start this process. So only the first start in each hour counts.
    // Otherwise a user could quickly remove an updater that still waits for its first application.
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

  // Waits for one client, closes its connection, and ends the process. The client then tries again,
  // and starts a new process, which may be able to serve it.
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

  // The client often makes another call soon. So a finished task still counts as running for a
  // while, which keeps the process from ending.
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
    // The process has run for a long time, and clients still call it. It now finishes the calls
    // that have already arrived, and ends. There are two reasons for that:
    // - Any user could keep the process running forever by calling again and again.
    // - Only a new process notices that this version has qualified, that another version has become
    //   active, or that the machine's settings have changed.
    if (internal_stub_) internal_stub_->Retire(base::BindOnce(&AppServer::StopServing, this, 0));
    if (stub_) {
      stub_->Retire(Retirement::kAfterWaitingCalls,
                    base::BindOnce(&AppServer::StopWithWorkUnfinished, this));
    }
  }

  // Another process needs the global prefs, for example to uninstall the updater, or to make a
  // newer version the active one.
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

  // Ends the process although calls of untrusted peers may still be running. The service isn't
  // destroyed, because it may still be working on these calls. They stop when the process ends.
  void StopWithWorkUnfinished() {
    static auto& kept = *new base::scoped_refptr<UpdateService>;
    kept = std::move(service_);
    StopServing(0);
  }

  // Closes the service's port, and ends the process as soon as no task is ready to run. If the port
  // stayed open, another call could arrive in the meantime, and would be interrupted when the
  // process ends. A client that finds the port closed starts the next process instead.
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
      // Updates the copy of the prefs only if applications were added or removed. A power failure
      // can damage files that were written shortly before. If the prefs and their copy were always
      // written together, both could be damaged.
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

  // Starts an uninstaller if no application needs the updater any more. The uninstaller waits until
  // this process has closed the global prefs. Then it checks again that no application needs the
  // updater.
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
  // The published port of `address_`. Invalid once one of the stubs below has taken it.
  base::ScopedMachReceiveRight port_;
  ActiveVersion active_;

  FirstTask first_task_;
  // Uses the global prefs in the public service of the active version, and the local prefs in a
  // candidate. Null in all other processes.
  base::scoped_refptr<Configurator> config_;
  // Null except in the public service of the active version.
  base::scoped_refptr<GlobalPrefs> global_prefs_;
  // The ids of the applications that are in the copy of the global prefs.
  std::vector<std::string> apps_in_copy_;
  int server_starts_ = 0;  // 0 if this start doesn't count.
  bool uninstalls_self_ = false;

  base::scoped_refptr<UpdateService> service_;  // Null in the internal service.
  std::optional<UpdateServiceStub> stub_;
  std::optional<UpdateServiceInternalStub> internal_stub_;
  std::optional<RefusingStub> refusing_stub_;
  base::OneShotTimer idle_timer_;
  int tasks_running_ = 0;
  int tasks_since_rotation_ = 0;
  // Runs the calls of `RotateLogs` one after the other. Any user can lock the log file, and then
  // each call blocks for a second. If several calls ran at the same time, they could block all
  // threads of the pool.
  base::scoped_refptr<base::SequencedTaskRunner> rotation_runner_;
};

}  // namespace

base::scoped_refptr<App> MakeAppServer() { return base::MakeRefCounted<AppServer>(); }

}  // namespace updater
