#include "lumet/updater/roles/app_recover.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/files/scoped_temp_dir.h"
#include "base/functional/callback_helpers.h"
#include "base/process/launch.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "lumet/updater/bundle/copy_dir.h"
#include "lumet/updater/ipc/update_service_proxy.h"
#include "lumet/updater/roles/app_uninstall.h"
#include "lumet/updater/roles/exit_codes.h"
#include "lumet/updater/state/persisted_data.h"
#include "lumet/updater/state/prefs.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

using Registrations = std::vector<RegistrationRequest>;

Registrations CollectRegistrations(const PersistedData& data) {
  const base::CommandLine& command_line = *base::CommandLine::ForCurrentProcess();
  const std::string browser_id = command_line.GetSwitchValueASCII("appguid");
  const base::Version browser_version(command_line.GetSwitchValueASCII("browser-version"));

  Registrations registrations;
  bool has_browser = false;
  for (const std::string& id : data.GetAppIds()) {
    if (base::EqualsCaseInsensitiveASCII(id, kUpdaterAppId) || !IsValidAppId(id)) continue;
    has_browser |= id == browser_id;
    const bool is_told = id == browser_id && browser_version.IsValid();
    registrations.push_back(
        {.app_id = id,
         .brand_code = data.GetBrandCode(id),
         .brand_path = data.GetBrandPath(id),
         .ap = data.GetAP(id),
         .version = (is_told ? browser_version : data.GetProductVersion(id)).GetString(),
         .existence_checker_path = data.GetExistenceCheckerPath(id)});
  }
  if (has_browser || browser_id.empty()) return registrations;
  // It may be known under another spelling, and then keeps its version.
  const bool has_version = browser_version.IsValid() || data.IsRegistered(browser_id);
  registrations.push_back(
      {.app_id = browser_id, .version = has_version ? browser_version.GetString() : kNullVersion});
  return registrations;
}

// This program where it outlives the uninstall, which may take a copy in `shelter`. Empty on
// failure.
base::FilePath ProgramOutsideInstallation(UpdaterScope scope, base::ScopedTempDir& shelter) {
  const base::FilePath program = base::GetExecutablePath();
  if (program.empty()) {
    LOG(ERROR) << "PathService failed.";
    return {};
  }
  const std::optional<base::FilePath> installation = GetInstallDirectory(scope);
  if (!installation || !base::MakeAbsoluteFilePath(*installation).IsParent(program)) return program;

  const base::FilePath bundle = base::MainBundlePath();
  if (!shelter.CreateUniqueTempDir() ||
      !CopyDir(bundle, shelter.GetPath(), /*world_readable=*/false)) {
    LOG(ERROR) << "Failed to copy " << bundle << " out of the install directory.";
    return {};
  }
  return shelter.GetPath().Append(GetExecutableRelativePath());
}

std::optional<int> RunChild(const base::CommandLine& command) {
  const base::Process child = base::LaunchProcess(command);
  int exit_code = 0;
  if (!child.IsValid() || !child.WaitForExit(&exit_code)) return std::nullopt;
  return exit_code;
}

int RunUninstaller(UpdaterScope scope, const base::FilePath& program) {
  base::CommandLine uninstall = MakeUpdaterCommandLine(program, kUninstallSwitch, scope);
  uninstall.AppendSwitch(kKeepPrefsSwitch);
  const std::optional<int> exit_code = RunChild(uninstall);
  if (!exit_code) {
    VLOG(0) << "Failed to wait for the uninstaller to exit.";
    return kErrorUninstallerLost;
  }
  VLOG(0) << "Uninstaller returned " << *exit_code << ".";
  return *exit_code;
}

int RunInstaller(UpdaterScope scope, const base::FilePath& program) {
  base::CommandLine install = MakeUpdaterCommandLine(program, "install", scope);
  install.AppendSwitch("silent");
  const std::optional<int> exit_code = RunChild(install);
  if (!exit_code) {
    VLOG(0) << "Failed to wait for the installer to exit.";
    return kErrorInstallerLost;
  }
  VLOG(0) << "Installer returned " << *exit_code << ".";
  return *exit_code;
}

// In one write, so that the file is never without them.
void WriteBack(UpdaterScope scope, const Registrations& registrations, bool forgets_the_rest) {
  const base::scoped_refptr<GlobalPrefs> prefs = CreateGlobalPrefsInternal(scope);
  if (!prefs) return;
  if (forgets_the_rest) prefs->Clear();
  const auto data = base::MakeRefCounted<PersistedData>(scope, prefs->GetPrefService(), nullptr);
  for (const RegistrationRequest& request : registrations)
    if (IsValidAppId(request.app_id)) data->RegisterApp(request);
  PrefsCommitPendingWrites(prefs->GetPrefService());
}

int ReinstallUpdater(UpdaterScope scope, const Registrations& registrations) {
  base::ScopedTempDir shelter;
  const base::FilePath program = ProgramOutsideInstallation(scope, shelter);
  if (program.empty()) return kErrorNoExecutable;
  const int error = RunUninstaller(scope, program);
  // After a failure the old updater may still be there, and need its prefs.
  WriteBack(scope, registrations, /*forgets_the_rest=*/error == 0);
  return error != 0 ? error : RunInstaller(scope, program);
}

class AppRecover final : public App {
  ~AppRecover() override = default;

  // The prefs are let go again, since the children need their lock.
  int Initialize() override {
    if (const auto prefs = CreateGlobalPrefsInternal(updater_scope())) {
      registrations_ = CollectRegistrations(
          *base::MakeRefCounted<PersistedData>(updater_scope(), prefs->GetPrefService(), nullptr));
    }
    return 0;
  }

  void FirstTaskRun() override {
    if (!registrations_) return ReportWhoServes();
    base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()})
        ->PostTaskAndReplyWithResult(
            FROM_HERE, base::BindOnce(&ReinstallUpdater, updater_scope(), *registrations_),
            base::BindOnce(&AppRecover::OnReinstalled, this));
  }

  void OnReinstalled(int error) {
    if (error != 0 || registrations_->empty()) return Shutdown(error);
    const auto service = UpdateServiceProxyFerryImpl::Create(updater_scope());
    const base::RepeatingClosure barrier = base::BarrierClosure(
        registrations_->size(), base::BindOnce(&AppRecover::OnAllRegistered, this));
    for (const RegistrationRequest& request : *registrations_) {
      service->RegisterApp(
          request, base::BindOnce(&AppRecover::OnAppRegistered, this, request.app_id, barrier));
    }
  }

  void OnAppRegistered(const std::string& app_id, const base::RepeatingClosure& barrier,
                       int result) {
    VLOG(0) << "Registration for " << app_id << " result: " << result << ".";
    // A server that works may refuse an application, such as one that lies on a read-only disk for
    // now. That one has been written back, and no further recovery would do better.
    const bool is_registered =
        result == kRegistrationSuccess || (result == kRegistrationError && IsValidAppId(app_id));
    has_registered_all_ &= is_registered;
    barrier.Run();
  }

  void OnAllRegistered() { Shutdown(has_registered_all_ ? 0 : kErrorRegistrationFailed); }

  void ReportWhoServes() {
    VLOG(0) << "Recovery task could not acquire global prefs.";
    UpdateServiceProxyFerryImpl::Create(updater_scope())
        ->GetVersion(base::BindOnce(&AppRecover::OnVersionWithoutPrefs, this));
  }

  void OnVersionWithoutPrefs(const base::Version& version) {
    VLOG(0) << "GetVersion returned " << version.GetString();
    Shutdown(kErrorNoPrefs);
  }

  std::optional<Registrations> registrations_;  // Nothing if the prefs couldn't be had.
  bool has_registered_all_ = true;
};

}  // namespace

base::scoped_refptr<App> MakeAppRecover() { return base::MakeRefCounted<AppRecover>(); }

}  // namespace updater
