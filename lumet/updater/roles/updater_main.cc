#include "lumet/updater/roles/updater_main.h"

#include <unistd.h>

#include "base/allocator/shim/allocation_dispatch.h"
#include "base/at_exit.h"
#include "base/core/time_ticks.h"
#include "base/diagnostics/command_line.h"
#include "base/diagnostics/logging.h"
#include "base/diagnostics/stack_trace.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/metrics/statistics_recorder.h"
#include "base/process/process.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "base/strings/byte_count.h"
#include "base/system/sys_info.h"
#include "base/threading/platform_thread.h"
#include "ferry/public/system/ipc_support.h"
#include "lumet/updater/app/crash_reporting.h"
#include "lumet/updater/app/logging.h"
#include "lumet/updater/app/thread_pool.h"
#include "lumet/updater/history/events.h"
#include "lumet/updater/net/proxy_variables.h"
#include "lumet/updater/net/worker_transfer.h"
#include "lumet/updater/roles/app_file_workers.h"
#include "lumet/updater/roles/app_install.h"
#include "lumet/updater/roles/app_net_worker.h"
#include "lumet/updater/roles/app_recover.h"
#include "lumet/updater/roles/app_server.h"
#include "lumet/updater/roles/app_uninstall.h"
#include "lumet/updater/roles/app_update_apps.h"
#include "lumet/updater/roles/app_wake.h"
#include "lumet/updater/roles/exit_codes.h"
#include "lumet/updater/setup/reclaim_folders.h"
#include "lumet/updater/setup/setup.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "lumet/updater/workers/worker_process.h"
#include "platform/identity/code_identity.h"

namespace updater {
namespace {

base::CommandLine& ThisCommandLine() { return *base::CommandLine::ForCurrentProcess(); }

base::scoped_refptr<App> MakeAppInstallIfAskedFor() {
  const bool is_asked_for =
      ThisCommandLine().HasSwitch(kInstallSwitch) || ThisCommandLine().HasSwitch(kHandoffSwitch);
  return is_asked_for ? MakeAppInstall() : nullptr;
}

// The roles of the program. If the command line has several of these switches, the first one in
// this table counts.
//
// Some roles need no user check although not every user can run them. "recover" fails for the wrong
// user anyway, because it can't open the global prefs. "server" checks its user itself. The workers
// only serve the process that has started them.
constexpr Role kRoles[] = {
    {.switch_name = kForceInstallSwitch,
     .make = &MakeAppRecover,
     .make_next = &MakeAppInstallIfAskedFor,
     .skips_user_check = true},
    {kInstallSwitch, &MakeAppInstall},
    {kHandoffSwitch, &MakeAppInstall},
    {.switch_name = kServerSwitch, .make = &MakeAppServer, .skips_user_check = true},
    {kUpdateSwitch, &MakeAppUpdate},
    {.switch_name = kUpdateAppsSwitch, .make = &MakeAppUpdateApps, .skips_user_check = true},
    {kUninstallSwitch, &MakeAppUninstall},
    {kUninstallIfUnusedSwitch, &MakeAppUninstall},
    {kUninstallSelfSwitch, &MakeAppUninstallSelf},
    {.switch_name = kRecoverSwitch, .make = &MakeAppRecover, .skips_user_check = true},
    {.switch_name = kBrowserVersionSwitch, .make = &MakeAppRecover, .skips_user_check = true},
    {.switch_name = kWakeSwitch, .make = &MakeAppWake, .skips_user_check = true},
    {.switch_name = kWakeAllSwitch, .make = &MakeAppWakeAll, .skips_user_check = true},
    {.switch_name = kPatchWorkerSwitch, .make = &MakeAppPatchWorker, .skips_user_check = true},
    {.switch_name = kUnzipWorkerSwitch, .make = &MakeAppUnzipWorker, .skips_user_check = true},
    {.switch_name = kNetWorkerSwitch,
     .make = &MakeAppNetWorker,
     .before_threads = &DropNetWorkerPrivileges,
     .skips_user_check = true},
};

// When a process ends, it logs one of these switches, for example "UpdaterMain (--server) returned
// 0." If its command line has several of them, the first one in this list is logged. If it has none
// of them, the switch of the role is logged.
constexpr const char* kNamedSwitches[] = {"windows-service",
                                          kCrashHandlerSwitch,
                                          kInstallSwitch,
                                          kRecoverSwitch,
                                          kServerSwitch,
                                          kTestSwitch,
                                          kUninstallIfUnusedSwitch,
                                          kUninstallSelfSwitch,
                                          kUninstallSwitch,
                                          kUpdateSwitch,
                                          kWakeSwitch,
                                          kWakeAllSwitch,
                                          "healthcheck",
                                          kHandoffSwitch,
                                          kNetWorkerSwitch,
                                          kUnzipWorkerSwitch,
                                          kPatchWorkerSwitch};

// Adds the switches that decide what is logged, unless the command line has them already.
void AddDefaultSwitches() {
  constexpr struct {
    const char* name;
    const char* value;
  } kDefaults[] = {{"enable-logging", ""},
                   {"vmodule",
                    "*/components/update_client/*=2,*/lumet/enterprise_companion/*=2,"
                    "*/lumet/updater/*=2"}};
  for (const auto& [name, value] : kDefaults)
    if (!ThisCommandLine().HasSwitch(name)) ThisCommandLine().AppendSwitchASCII(name, value);
}

void LogDiskSpace(const char* name, const base::FilePath& directory) {
  const std::optional<base::DiskSpace> space = base::AmountOfDiskSpace(directory);
  if (!space) return;
  VLOG(1) << "Available disk space in " << name << " directory (" << directory
          << "): " << base::FormatBytes(space->free_bytes) << " / "
          << base::FormatBytes(space->total_bytes);
}

void LogStart(UpdaterScope scope, const std::string& command_line, int parent_pid) {
  VLOG(1) << "Version: " << GetUpdaterVersion() << ", opt, " << base::ProcessArchitecture()
          << ", command line: " << command_line;
  VLOG(1) << "OS version: " << base::OperatingSystemVersion()
          << ", arch: " << base::OperatingSystemArchitecture() << ", System uptime (seconds): "
          << (base::TimeTicks::Now() - base::TimeTicks()).InSeconds()
          << ", parent pid: " << parent_pid;
  if (const auto directory = GetInstallDirectory(scope)) LogDiskSpace("install", *directory);
  base::FilePath temporary;
  if (base::GetTempDir(&temporary)) LogDiskSpace("temporary", temporary);
}

UpdaterProcessStartEvent MakeStartEvent(UpdaterScope scope, const std::string& command_line,
                                        int parent_pid) {
  UpdaterProcessStartEvent event;
  event.command_line = command_line;
  event.timestamp = base::Time::Now();
  event.updater_version = GetUpdaterVersion();
  event.scope = scope;
  event.os_platform = base::OperatingSystemName();
  event.os_architecture = base::OperatingSystemArchitecture();
  event.updater_architecture = base::ProcessArchitecture();
  event.parent_pid = parent_pid;
  return event;
}

const Role* ChooseRole(std::span<const Role> test_roles) {
  for (const std::span<const Role> roles : {test_roles, std::span<const Role>(kRoles)})
    for (const Role& role : roles)
      if (ThisCommandLine().HasSwitch(role.switch_name)) return &role;
  return nullptr;
}

const char* RoleNameForLog(std::span<const Role> test_roles) {
  for (const char* const name : kNamedSwitches)
    if (ThisCommandLine().HasSwitch(name)) return name;
  if (ThisCommandLine().HasSwitch(kBrowserVersionSwitch)) return kRecoverSwitch;
  const Role* const role = ChooseRole(test_roles);
  return role ? role->switch_name : "";
}

// Returns 0 if the user may run the role in this scope, and otherwise the exit code.
int CheckUser(const Role& role, UpdaterScope scope) {
  if (role.skips_user_check || !WrongUser(scope)) return 0;
  VLOG(0) << kWrongUserMessage
          << (scope == UpdaterScope::kSystem
                  ? " Did you mean to run as admin/root?"
                  : " Did you mean to run as a non-admin/non-root user?");
  return kErrorWrongUser;
}

int RunWithThreads(UpdaterScope scope, std::span<const Role> test_roles) {
  const bool reports_crashes = StartCrashReporter(scope);
  VLOG(1) << (reports_crashes ? "Crash reporting initialized."
                              : "Crash reporting is not available.");
  const Role* const role = ChooseRole(test_roles);
  if (!role) {
    VLOG(1) << "Unknown command line switch.";
    return kErrorNoRole;
  }
  if (const int exit_code = CheckUser(*role, scope)) return exit_code;
  if (const int exit_code = role->before_threads ? role->before_threads() : 0) return exit_code;
  const ScopedThreadPool thread_pool("updater");
  const ferry::IpcSupportThread ipc_thread;
  const base::SingleThreadTaskExecutor main_thread_tasks(base::MessagePumpType::kDefault,
                                                         /*is_main_thread=*/true);
  if (const int exit_code = role->make()->Run()) return exit_code;
  const base::scoped_refptr<App> next = role->make_next ? role->make_next() : nullptr;
  return next ? next->Run() : 0;
}

int RunProcess(UpdaterScope scope, std::span<const Role> test_roles) {
  if (ThisCommandLine().HasSwitch(kTestSwitch)) return 0;
  if (!ThisCommandLine().HasSwitch(kCrashHandlerSwitch)) return RunWithThreads(scope, test_roles);
  const int exit_code = CrashReporterMain(scope);
  // Opens the log again, since another process may have begun a new file in the meantime.
  InitLogging(scope);
  return exit_code;
}

// Repairs or deletes the installed versions that other users could have changed. Returns 0 or an
// exit code.
//
// If the bundle of this process has been replaced by a copy, its files are gone, but this process
// may still need some of them. So it starts the program again, from the copy.
int RepairBundlesAndStayInOne(UpdaterScope scope, const char* const* argv) {
  const base::FilePath program = base::GetExecutablePath();
  const int error = ReclaimVersions(scope);
  if (error == 0 && base::GetExecutablePath().empty() && base::PathExists(program))
    execv(program.value().c_str(), const_cast<char* const*>(argv));
  return error;
}

}  // namespace

int UpdaterMain(int argc, const char* const* argv, std::span<const Role> test_roles) {
  // If nobody reads standard error any more, a message would end this process. `InitLogging` also
  // prevents that, but some messages are written before `InitLogging` is called.
  base::SurviveBrokenPipes();
  partition_arena::InterceptSystemAllocations();
  const base::ThreadStackScope stack;
  base::InstallRawLogAbortHook();
  base::PlatformThread::SetName("UpdaterMain");
  const base::AtExitManager at_exit;
  base::CommandLine::Init(argc, argv);
  AddDefaultSwitches();
  base::SetBaseBundleID(kUpdaterBundleId);
  platform::ProvideCodeIdentities();
  AdoptProxyVariables();

  const UpdaterScope scope = GetUpdaterScope();
  // A crash handler repairs nothing. It outlives the process that has started it, and that process
  // may have just uninstalled the updater.
  const bool may_repair = !ThisCommandLine().HasSwitch(kCrashHandlerSwitch) && !WrongUser(scope);
  // `ReclaimFolders` removes symbolic links of other users. So it has to come before
  // `CreateInstallDirectory`. Otherwise such a link could decide where the directory is created.
  if (may_repair) ReclaimFolders(scope);
  // The updater may have been uninstalled since this process was started. Then the program has been
  // deleted, and the directory must not come back.
  if (!ThisCommandLine().HasSwitch(kCrashHandlerSwitch) && !base::GetExecutablePath().empty())
    CreateInstallDirectory(scope);
  InitLogging(scope);
  const int error = may_repair ? RepairBundlesAndStayInOne(scope, argv) : 0;
  base::StatisticsRecorder::Install();
  InitHistoryLogging(scope);

  const std::string command_line = WithoutSecrets(ThisCommandLine()).GetCommandLineString();
  const int parent_pid = base::GetParentProcessId(getpid());
  LogStart(scope, command_line, parent_pid);
  const UpdaterProcessStartEvent start = MakeStartEvent(scope, command_line, parent_pid);
  Write(start);

  UpdaterProcessEndEvent end;
  end.event_id = start.event_id;
  end.exit_code = error != 0 ? error : RunProcess(scope, test_roles);
  Write(end);
  VLOG(1) << "UpdaterMain (--" << RoleNameForLog(test_roles) << ") returned " << *end.exit_code
          << ".";
  return *end.exit_code;
}

}  // namespace updater
