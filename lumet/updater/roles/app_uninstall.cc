#include "lumet/updater/roles/app_uninstall.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "base/core/scoped_fd.h"
#include "base/core/time_ticks.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "base/process/launch.h"
#include "base/process/process_group.h"
#include "base/task/thread_pool.h"
#include "base/threading/platform_thread.h"
#include "components/update_client/update_client.h"
#include "lumet/enterprise_companion/installation.h"
#include "lumet/updater/configurator/ping.h"
#include "lumet/updater/history/events.h"
#include "lumet/updater/maintenance/cleanup_task.h"
#include "lumet/updater/roles/exit_codes.h"
#include "lumet/updater/roles/setup_lock.h"
#include "lumet/updater/setup/setup.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

constexpr int kServerStartsWithoutApps = 25;
constexpr base::TimeDelta kUninstallerTimeout = base::Minutes(5);
constexpr size_t kMaxLoggedOutput = 16 << 10;

// Runs the uninstaller of the enterprise companion or of another version of the updater. Waits for
// the uninstaller itself, but not for processes that it leaves running. Returns its exit code, or
// std::nullopt if it couldn't be started or had to be killed after five minutes. `step` is only
// used in the log.
std::optional<int> RunUninstaller(const char* step, const base::CommandLine& command) {
  // The uninstaller writes its output to a file in memory instead of a pipe. If it leaves a process
  // running, a pipe would stay open, and this process would wait for the end of the output.
  const base::ScopedFD output(memfd_create("output", MFD_CLOEXEC));
  base::LaunchOptions options;
  options.fds_to_remap = {{output.get(), STDOUT_FILENO}};
  options.new_process_group = true;
  const base::Process uninstaller = base::LaunchProcess(command, std::move(options));
  if (!uninstaller.IsValid()) return std::nullopt;
  const std::optional<int> exit_code =
      base::WaitForGroupLeader(uninstaller, base::TimeTicks::Now() + kUninstallerTimeout);
  std::string text(kMaxLoggedOutput, '\0');
  text.resize(std::max<ssize_t>(pread(output.get(), text.data(), text.size(), 0), 0));
  VLOG(1) << step << ": Ran: " << command.GetCommandLineString() << ": " << text << ": "
          << exit_code.value_or(-1);
  return exit_code;
}

// Waits until `is_gone` returns true. Returns false if that takes longer than 20 seconds. This is
// needed because an uninstaller may leave its last steps to a child process.
bool WaitUntil(const auto& is_gone) {
  const base::TimeTicks deadline = base::TimeTicks::Now() + base::Seconds(20);
  while (!is_gone()) {
    if (base::TimeTicks::Now() >= deadline) return false;
    base::PlatformThread::Sleep(base::Milliseconds(100));
  }
  return true;
}

int UninstallEnterpriseCompanionApp() {
  const std::optional<base::FilePath> program = enterprise_companion::FindExistingInstall();
  if (!program) {
    VLOG(1) << __func__ << ": Could not locate an enterprise companion app installation.";
    return 0;
  }
  base::CommandLine command(program->value());
  command.AppendSwitch(kUninstallSwitch);
  const std::optional<int> exit_code = RunUninstaller(__func__, command);
  if (!exit_code) return kErrorFailedToUninstallCompanion;
  const bool is_gone = WaitUntil([] { return !enterprise_companion::FindExistingInstall(); });
  VLOG(1) << __func__ << ": !enterprise_companion::FindExistingInstall(): " << is_gone;
  return exit_code == 0 ? 0 : kErrorFailedToUninstallCompanion;
}

int UninstallOtherVersions(UpdaterScope scope) {
  for (const base::FilePath& program : GetVersionExecutablePaths(scope)) {
    if (!base::PathExists(program)) {
      VLOG(1) << __func__ << ": Other version updater missing main binary. Deleting orphaned "
              << "directory: " << program.DirName();
      continue;
    }
    const std::optional<int> exit_code =
        RunUninstaller(__func__, MakeUpdaterCommandLine(program, kUninstallSelfSwitch, scope));
    if (!exit_code) VLOG(1) << "Failed to run the command to uninstall other versions.";
    if (exit_code == 0) WaitUntil([&] { return !base::PathExists(program); });
  }
  return DeleteOtherVersions(scope) ? 0 : kErrorFailedToUninstallOtherVersion;
}

// Uninstalls the enterprise companion, which only the System scope has, and all other versions of
// the updater.
int UninstallOthers(UpdaterScope scope) {
  const int companion = scope == UpdaterScope::kSystem ? UninstallEnterpriseCompanionApp() : 0;
  const int other_versions = UninstallOtherVersions(scope);
  return other_versions != 0 ? other_versions : companion;
}

int UninstallEverything(UpdaterScope scope, const std::string& product_id) {
  const int stopped = StopWakeJob(scope);
  const int others = UninstallOthers(scope);
  const int own = Uninstall(scope);
  // The public service, which could need these files, has ended.
  DeleteTempFiles(product_id, /*min_age=*/base::TimeDelta());
  const int removed = RemoveWakeJob(scope);
  for (const int error : {stopped, removed, own})
    if (error != 0) return error;
  return others;
}

// Installs this version with its hourly job, and then removes everything else. In this order there
// is always an updater, even if this process or the recovery that has started it is killed.
int ReplaceEverything(UpdaterScope scope) {
  if (const int error = InstallAfresh(scope, kPrefsFileName)) return error;
  UninstallOthers(scope);
  RemoveAllElse(scope, kPrefsFileName);
  return 0;
}

class AppUninstall final : public App {
  ~AppUninstall() override = default;

  int Initialize() override {
    if (const int error = setup_lock_.Acquire(updater_scope())) return error;
    // Another process may have uninstalled the updater while this one waited for the prefs. In this
    // case, "uninstall-if-unused" must not create new prefs. Empty prefs contain no reason to
    // uninstall, so the new file would stay on the disk.
    prefs_ = is_unconditional_ ? CreateGlobalPrefsInternal(updater_scope())
                               : CreateGlobalPrefsUnlessUninstalled(updater_scope());
    if (!prefs_) {
      VLOG(0) << "Failed to acquire global prefs; shutting down.";
      return kErrorNoPrefs;
    }
    config_ = base::MakeRefCounted<Configurator>(prefs_, GetExternalConstants(), updater_scope());
    reason_ = ReasonToUninstall();
    // Writes all changes of the prefs now. Otherwise they could be written while the install
    // directory is being deleted.
    PrefsCommitPendingWrites(prefs_->GetPrefService());
    return 0;
  }

  std::optional<UninstallReason> ReasonToUninstall() {
    if (is_unconditional_) return UninstallReason::kUninstalled;
    const bool is_unused = ShouldUninstall(*config_, prefs_->CountServerStarts());
    VLOG(1) << "ShouldUninstall returned: " << is_unused;
    if (!is_unused) return std::nullopt;
    return data().GetHadApps() ? UninstallReason::kNoAppsRemain : UninstallReason::kNeverHadApps;
  }

  void FirstTaskRun() override {
    if (!reason_) return Shutdown(0);
    StartUninstall(*reason_);
  }

  void StartUninstall(UninstallReason reason) {
    base::Version version = data().GetProductVersion(kUpdaterAppId);
    if (!version.IsValid()) version = base::Version(GetUpdaterVersion());
    UninstallStartEvent start;
    start.app_id = kUpdaterAppId;
    start.version = version.GetString();
    start.reason = reason;
    end_event_.event_id = start.event_id;
    WriteAsync(start);
    if (data().GetEulaRequired()) return UninstallInThreadPool();

    update_client::ZnxComponent component = MakeBareComponent(kUpdaterAppId, version);
    component.ap = data().GetAP(kUpdaterAppId);
    component.brand = data().GetBrandCode(kUpdaterAppId);
    update_client_ = update_client::CreateUpdateClient(config_);
    update_client_->SendPing(component,
                             {.event_type = kEventUninstall,
                              .event_result = kEventSucceeded,
                              .extra_code1 = static_cast<int32_t>(reason)},
                             base::BindOnce(&AppUninstall::OnPingSent, this));
  }

  void OnPingSent(update_client::UpdateClientError error) {
    if (const int code = static_cast<int>(error)) VLOG(1) << "Uninstall ping failed: " << code;
    UninstallInThreadPool();
  }

  void UninstallInThreadPool() {
    const bool is_recovery = base::CommandLine::ForCurrentProcess()->HasSwitch(kForRecoverySwitch);
    base::ThreadPool::PostTaskAndReplyWithResult(
        FROM_HERE, {base::MayBlock()},
        is_recovery ? base::BindOnce(&ReplaceEverything, updater_scope())
                    : base::BindOnce(&UninstallEverything, updater_scope(), config_->ProductId()),
        base::BindOnce(&AppUninstall::OnUninstalled, this));
  }

  void OnUninstalled(int exit_code) {
    if (exit_code != 0) end_event_.errors.push_back({.code = exit_code});
    Shutdown(exit_code);
  }

  void Uninitialize() override {
    if (reason_) Write(end_event_);
  }

  const PersistedData& data() const { return *config_->UpdaterPersistedData(); }

  const bool is_unconditional_ =
      base::CommandLine::ForCurrentProcess()->HasSwitch(kUninstallSwitch);
  SetupLock setup_lock_;
  base::scoped_refptr<GlobalPrefs> prefs_;
  base::scoped_refptr<Configurator> config_;
  std::optional<UninstallReason> reason_;  // std::nullopt if the updater stays.
  base::scoped_refptr<update_client::UpdateClient> update_client_;
  UninstallEndEvent end_event_;
};

class AppUninstallSelf final : public App {
  ~AppUninstallSelf() override = default;

  int Initialize() override { return setup_lock_.Acquire(updater_scope()); }

  void FirstTaskRun() override {
    base::ThreadPool::PostTaskAndReplyWithResult(
        FROM_HERE, {base::MayBlock()}, base::BindOnce(&UninstallThisVersion, updater_scope()),
        base::BindOnce(&AppUninstallSelf::Shutdown, this));
  }

  SetupLock setup_lock_;
};

}  // namespace

base::scoped_refptr<App> MakeAppUninstall() { return base::MakeRefCounted<AppUninstall>(); }
base::scoped_refptr<App> MakeAppUninstallSelf() { return base::MakeRefCounted<AppUninstallSelf>(); }

bool ShouldUninstall(const Configurator& config, int server_starts) {
  const PersistedData& data = *config.UpdaterPersistedData();
  return std::ranges::all_of(data.GetAppIds(), IsUpdaterOrCompanionApp) &&
         !config.PolicyServiceRef()->ForceInstallAppsPolicy() &&
         (data.GetHadApps() || server_starts >= kServerStartsWithoutApps);
}

}  // namespace updater
