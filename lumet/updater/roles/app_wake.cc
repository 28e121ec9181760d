#include "lumet/updater/roles/app_wake.h"

#include <optional>
#include <string>

#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/functional/bind.h"
#include "base/process/launch.h"
#include "base/task/thread_pool.h"
#include "base/values/version.h"
#include "lumet/updater/ipc/update_service_internal_proxy.h"
#include "lumet/updater/roles/exit_codes.h"
#include "lumet/updater/util/command_line.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

constexpr base::TimeDelta kWakeTimeout = base::Minutes(10);

void WakeVersion(UpdaterScope scope, const base::FilePath& directory) {
  if (!base::Version(directory.BaseName().value()).IsValid()) return;
  const base::CommandLine command =
      MakeUpdaterCommandLine(directory.Append(GetExecutableRelativePath()), kWakeSwitch, scope);
  const std::string shown = "`" + command.GetCommandLineString() + "`";
  VLOG(1) << "Launching " << shown;
  const base::Process process = base::LaunchProcess(command);
  int exit_code = 0;
  if (!process.IsValid()) {
    PLOG(ERROR) << shown << " process invalid";
  } else if (!process.WaitForExitWithTimeout(kWakeTimeout, &exit_code)) {
    // The process isn't killed. It may have much to do, and goes on.
    LOG(WARNING) << shown << " timed out.";
  } else if (exit_code != 0) {
    LOG(ERROR) << shown << " exited " << exit_code;
  } else {
    VLOG(1) << shown << " exited " << exit_code;
  }
}

int WakeAllVersions(UpdaterScope scope) {
  const std::optional<base::FilePath> installation = GetInstallDirectory(scope);
  if (!installation) return kErrorNoInstallDirectory;
  base::FileEnumerator(*installation, /*recursive=*/false, base::FileEnumerator::DIRECTORIES)
      .ForEach([scope](const base::FilePath& directory) { WakeVersion(scope, directory); });
  return 0;
}

class AppWake final : public App {
  ~AppWake() override = default;

  void FirstTaskRun() override {
    CreateUpdateServiceInternalProxy(updater_scope())
        ->Run(base::BindOnce(&AppWake::Shutdown, this, 0));
  }
};

class AppWakeAll final : public App {
  ~AppWakeAll() override = default;

  void FirstTaskRun() override {
    base::ThreadPool::PostTaskAndReplyWithResult(FROM_HERE, {base::MayBlock()},
                                                 base::BindOnce(&WakeAllVersions, updater_scope()),
                                                 base::BindOnce(&AppWakeAll::Shutdown, this));
  }
};

}  // namespace

base::scoped_refptr<App> MakeAppWake() { return base::MakeRefCounted<AppWake>(); }
base::scoped_refptr<App> MakeAppWakeAll() { return base::MakeRefCounted<AppWakeAll>(); }

}  // namespace updater
