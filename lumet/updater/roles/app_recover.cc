#include "lumet/updater/roles/app_recover.h"

#include <optional>
#include <string>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/process/launch.h"
#include "base/task/thread_pool.h"
#include "lumet/updater/ipc/update_service_proxy.h"
#include "lumet/updater/roles/app_uninstall.h"
#include "lumet/updater/roles/exit_codes.h"
#include "lumet/updater/state/persisted_data.h"
#include "lumet/updater/state/prefs.h"
#include "lumet/updater/tag/tag.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

// Registers the browser with the version that the switch "browser-version" names. Without that
// switch, a browser that is registered already keeps its version. A browser that isn't registered
// yet gets the version `kNullVersion`, so that it counts as out of date and is updated.
void RegisterBrowser(PersistedData& data, const std::string& id) {
  const base::Version version(
      base::CommandLine::ForCurrentProcess()->GetSwitchValueASCII(kBrowserVersionSwitch));
  const bool has_version = version.IsValid() || data.IsRegistered(id);
  data.RegisterApp({.app_id = id, .version = has_version ? version.GetString() : kNullVersion});
}

// Returns the records of all registered applications, by their ids. Among them is the updater
// itself: with its old record, the update server knows that it isn't newly installed. The records
// are copied as a whole, including values that only newer versions of the updater know.
base::Value::Dict CollectRecords(const PersistedData& data) {
  base::Value::Dict records;
  for (const std::string& id : data.GetAppIds()) {
    if (IsValidAppId(id)) records.Set(id, *data.GetRecord(id));
  }
  return records;
}

std::optional<int> RunChild(const base::CommandLine& command) {
  const base::Process child = base::LaunchProcess(command);
  int exit_code = 0;
  if (!child.IsValid() || !child.WaitForExit(&exit_code)) return std::nullopt;
  return exit_code;
}

int RunUninstaller(UpdaterScope scope) {
  const base::FilePath program = base::GetExecutablePath();
  if (program.empty()) {
    LOG(ERROR) << "PathService failed.";
    return kErrorNoExecutable;
  }
  base::CommandLine uninstall = MakeUpdaterCommandLine(program, kUninstallSwitch, scope);
  uninstall.AppendSwitch(kForRecoverySwitch);
  const std::optional<int> exit_code = RunChild(uninstall);
  if (!exit_code) {
    VLOG(0) << "Failed to wait for the uninstaller to exit.";
    return kErrorUninstallerLost;
  }
  VLOG(0) << "Uninstaller returned " << *exit_code << ".";
  return *exit_code;
}

// Runs the installed copy of the updater's program, because the uninstaller may have deleted the
// program of this process.
int RunInstaller(UpdaterScope scope, bool is_eula_required) {
  base::CommandLine install =
      MakeUpdaterCommandLine(*GetUpdaterExecutablePath(scope), kInstallSwitch, scope);
  install.AppendSwitch("silent");
  if (is_eula_required) install.AppendSwitch("eularequired");
  const std::optional<int> exit_code = RunChild(install);
  if (!exit_code) {
    VLOG(0) << "Failed to wait for the installer to exit.";
    return kErrorInstallerLost;
  }
  VLOG(0) << "Installer returned " << *exit_code << ".";
  return *exit_code;
}

// Writes `records` back to the global prefs. If the prefs already contain a record of an
// application, that record is kept. It is newer than the one in `records`, because applications
// could still register until the uninstaller opened the prefs. Everything is written at once, so
// the file contains all records even if this process is killed.
//
// `is_replaced` says whether the uninstaller has succeeded, so that this version of the updater
// takes the place of the old one. Then this version is registered, and everything else in the prefs
// is deleted.
//
// Returns whether a user still has to accept the license agreement.
bool WriteBack(UpdaterScope scope, base::Value::Dict records, bool is_replaced) {
  const base::scoped_refptr<GlobalPrefs> prefs = CreateGlobalPrefsInternal(scope);
  if (!prefs) return false;
  const auto data = base::MakeRefCounted<PersistedData>(scope, prefs->GetPrefService(), nullptr);
  for (const auto [id, record] : CollectRecords(*data)) records.Set(id, record.Clone());
  const bool is_eula_required = data->GetEulaRequired();
  if (is_replaced) prefs->Clear();
  data->SetEulaRequired(is_eula_required);
  for (const auto [id, record] : records) {
    data->PutRecord(id, record.GetDict().Clone());
    data->NoteApp(id);
  }
  if (is_replaced) data->RegisterApp({.app_id = kUpdaterAppId, .version = GetUpdaterVersion()});
  PrefsCommitPendingWrites(prefs->GetPrefService());
  return is_eula_required;
}

int ReinstallUpdater(UpdaterScope scope, base::Value::Dict records) {
  const int error = RunUninstaller(scope);
  // After a failure the old updater is still installed, and needs the rest of its prefs.
  const bool is_eula_required = WriteBack(scope, std::move(records), /*is_replaced=*/error == 0);
  return error != 0 ? error : RunInstaller(scope, is_eula_required);
}

class AppRecover final : public App {
  ~AppRecover() override = default;

  // Reads the applications' records. Then closes the global prefs again, because the child
  // processes have to open them.
  int Initialize() override {
    if (!browser_id_) return kErrorTagParsing;
    const base::scoped_refptr<GlobalPrefs> prefs = CreateGlobalPrefsInternal(updater_scope());
    if (!prefs) return 0;
    const auto data =
        base::MakeRefCounted<PersistedData>(updater_scope(), prefs->GetPrefService(), nullptr);
    if (!browser_id_->empty()) RegisterBrowser(*data, *browser_id_);
    records_ = CollectRecords(*data);
    return 0;
  }

  void FirstTaskRun() override {
    if (!records_) return ReportWhoServes();
    base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock()})
        ->PostTaskAndReplyWithResult(
            FROM_HERE, base::BindOnce(&ReinstallUpdater, updater_scope(), std::move(*records_)),
            base::BindOnce(&AppRecover::Shutdown, this));
  }

  void ReportWhoServes() {
    VLOG(0) << "Recovery task could not acquire global prefs.";
    UpdateServiceProxyFerryImpl::Create(updater_scope())
        ->GetVersion(base::BindOnce(&AppRecover::OnVersionWithoutPrefs, this));
  }

  void OnVersionWithoutPrefs(const base::Version& version) {
    VLOG(0) << "GetVersion returned " << version.GetString();
    Shutdown(kErrorNoPrefs);
  }

  const std::optional<std::string> browser_id_ = GetAppIdFromSwitch("appguid");
  std::optional<base::Value::Dict> records_;  // std::nullopt if the prefs can't be opened.
};

}  // namespace

base::scoped_refptr<App> MakeAppRecover() { return base::MakeRefCounted<AppRecover>(); }

}  // namespace updater
