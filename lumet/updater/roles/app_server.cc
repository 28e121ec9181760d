#include "lumet/updater/roles/app_server.h"

#include <memory>
#include <optional>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "base/message_loop/run_loop.h"
#include "base/process/launch.h"
#include "base/task/thread_pool.h"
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
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

constexpr int kTasksBetweenRotations = 64;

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
  const int error = NewCurrent(scope);
  if (error != 0) VLOG(1) << "SwapInNewVersion failed: " << error;
  return error == 0;
}

// "swapping" is on the disk for as long as "Current" and the active version may disagree.
bool SwapVersions(UpdaterScope scope, GlobalPrefs& global, LocalPrefs& local) {
  global.SetSwapping(true);
  PrefsCommitPendingWrites(global.GetPrefService());
  if (!ImportLegacyUpdaters(scope, global) || !SwapInNewVersion(scope)) return false;
  global.SetActiveVersion(GetUpdaterVersion());
  global.SetSwapping(false);
  PrefsCommitPendingWrites(global.GetPrefService());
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

class AppServer final : public App {
  using Duty = base::OnceClosure;

  ~AppServer() override = default;

  int Initialize() override {
    rotation_runner_ = base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()});
    first_task_ = ModeCheck();
    return 0;
  }

  Duty ModeCheck() {
    VLOG(2) << "ModeCheck";
    base::scoped_refptr<GlobalPrefs> global = CreateGlobalPrefsUnlessUninstalled(updater_scope());
    if (!global) return FailWith(kErrorNoPrefs);

    const base::Version none("0");
    const base::Version own(GetUpdaterVersion());
    base::Version active(global->GetActiveVersion());
    if (!active.IsValid()) active = none;
    VLOG(2) << "This version: " << own.GetString() << ", active version: " << active.GetString();
    if (own < active) return DutyOfOlderVersion();

    if (own > active || global->GetSwapping()) {
      base::scoped_refptr<LocalPrefs> local = CreateLocalPrefs(updater_scope());
      if (!local) return FailWith(kErrorNoPrefs);
      if (own > active && active != none && !local->GetQualified()) {
        global = nullptr;
        return DutyOfCandidate(std::move(local));
      }
      if (!TakeOver(updater_scope(), *global, *local)) return FailWith(kErrorFailedToSwap);
    }
    RepairLegacyShims(updater_scope());
    RepairWakeJob(updater_scope());
    return DutyOfActiveVersion(std::move(global));
  }

  Duty FailWith(int exit_code) {
    return base::BindOnce(&AppServer::TurnClientAway, this, exit_code);
  }

  Duty DutyOfOlderVersion() {
    if (!is_internal_) return Serve(MakeInactiveUpdateService());
    uninstalls_self_ = true;
    return Serve(MakeInactiveInternalService());
  }

  Duty DutyOfCandidate(base::scoped_refptr<LocalPrefs> local) {
    Configure(local);
    if (!is_internal_) return Serve(MakeInactiveUpdateService());
    return Serve(MakeQualifyingInternalService(config_, std::move(local),
                                               base::BindRepeating(&MigrateLegacyUpdaters)));
  }

  Duty DutyOfActiveVersion(base::scoped_refptr<GlobalPrefs> global) {
    if (is_internal_) {
      return Serve(MakeInternalService(base::BindRepeating(
          &UpdateServiceProxyFerryImpl::Create, updater_scope(), base::TimeDelta::Max())));
    }
    server_starts_ = global->CountServerStarts();
    Configure(std::move(global));
    return Serve(MakeUpdateService(config_, base::BindRepeating(&MigrateLegacyUpdaters)));
  }

  void Configure(base::scoped_refptr<UpdaterPrefs> prefs) {
    config_ = base::MakeRefCounted<Configurator>(std::move(prefs), constants_, updater_scope());
  }

  Duty Serve(base::scoped_refptr<UpdateService> service) {
    return base::BindOnce(&AppServer::ActiveDuty, this, std::move(service));
  }
  Duty Serve(base::scoped_refptr<UpdateServiceInternal> service) {
    return base::BindOnce(&AppServer::ActiveDutyInternal, this, std::move(service));
  }

  void FirstTaskRun() override { std::move(first_task_).Run(); }

  void ActiveDuty(base::scoped_refptr<UpdateService> service) {
    stub_.emplace(std::move(service), updater_scope(),
                  base::BindRepeating(&AppServer::TaskStarted, this),
                  base::BindRepeating(&AppServer::TaskCompleted, this));
    StartIdleTimer();
  }

  void ActiveDutyInternal(base::scoped_refptr<UpdateServiceInternal> service) {
    internal_stub_.emplace(std::move(service), updater_scope(),
                           base::BindRepeating(&AppServer::TaskStarted, this),
                           base::BindRepeating(&AppServer::TaskCompleted, this));
    StartIdleTimer();
  }

  void StartIdleTimer() {
    idle_timer_.Start(FROM_HERE, constants_.server_idle_timeout,
                      base::BindOnce(&AppServer::OnIdleTimeout, base::Unretained(this)));
  }

  // Only the first: his next attempt then starts a new server, which may fare better.
  void TurnClientAway(int exit_code) {
    // No client has started this one, and the name isn't this user's to take.
    if (WrongUser(updater_scope())) return Shutdown(exit_code);
    using enum ServerAddress::Service;
    const auto stop = base::BindRepeating(&AppServer::StopServing, this, exit_code);
    refusing_stub_.emplace(ServerAddress{updater_scope(), is_internal_ ? kInternal : kPublic},
                           stop);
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
    if (tasks_running_ > 0) return;
    VLOG(2) << "Server is idle.";
    StopServing(kErrorServerIdle);
  }

  // A call that slipped in among the last tasks would be left half done. So nothing arrives any
  // more, and its caller turns to the next server.
  void StopServing(int exit_code) {
    idle_timer_.Stop();
    stub_.reset();
    internal_stub_.reset();
    refusing_stub_.reset();
    Shutdown(exit_code);
  }

  void Uninitialize() override {
    if (uninstalls_self_) {
      VLOG(1) << "Uninstalling version " << GetUpdaterVersion();
      UninstallThisVersion(updater_scope());
    }
    if (!config_) return;
    FlushTelemetry();
    PrefsCommitPendingWrites(config_->PrefStore());
    if (!is_internal_) UninstallIfUnused();
    config_ = nullptr;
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

  Duty first_task_;
  // Over the global prefs for the active public server, over the local ones for a candidate, and
  // otherwise null.
  base::scoped_refptr<Configurator> config_;
  int server_starts_ = 0;
  bool uninstalls_self_ = false;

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
