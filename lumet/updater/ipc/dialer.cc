#include "lumet/updater/ipc/dialer.h"

#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/process/launch.h"
#include "base/task/thread_pool.h"
#include "components/named_ferry_ipc_server/dialer.h"
#include "ferry/public/system/invitation.h"
#include "lumet/updater/settings/external_constants.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

using DialCallback = base::OnceCallback<void(ferry::ScopedMessagePipeHandle)>;

bool WouldRunAsRoot(const base::FilePath& program) {
  if (geteuid() == 0) return true;
  struct stat file;
  struct statvfs volume;
  return stat(program.value().c_str(), &file) == 0 && file.st_uid == 0 &&
         (file.st_mode & S_ISUID) && statvfs(program.value().c_str(), &volume) == 0 &&
         !(volume.f_flag & ST_NOSUID) && prctl(PR_GET_NO_NEW_PRIVS, 0, 0, 0, 0) == 0;
}

// Starts a background process through the launcher. Returns whether the launcher succeeded.
bool RunLauncher(ServerAddress address, base::TimeDelta timeout) {
  const bool internal = address.service == ServerAddress::Service::kInternal;
  const std::optional<base::FilePath> launcher =
      internal ? GetLauncherPath(address.scope) : GetCurrentLauncherPath(address.scope);
  if (!launcher || !base::PathExists(*launcher)) {
    VLOG(1) << "There is no launcher for " << address.Name() << ".";
    // Logs an error if only the launcher is missing, and not its directory. Then an administrator
    // may have deleted all programs that have the set-user-id bit, to make the machine more secure.
    LOG_IF(ERROR, launcher && base::PathExists(launcher->DirName())) << *launcher << " is missing.";
    return false;
  }
  // A launcher that runs as root starts the machine's updater. Any other launcher starts the user's
  // updater.
  if (WouldRunAsRoot(*launcher) != (address.scope == UpdaterScope::kSystem)) {
    LOG(ERROR) << *launcher << " would not get the rights of the " << address.scope << " scope.";
    return false;
  }

  std::vector<std::string> argv = {launcher->value()};
  if (internal) argv.push_back("--internal");
  base::LaunchOptions options;
  // The launcher looks for the user's updater below $HOME. But the updater is installed below the
  // home directory from the user database, which can differ from $HOME.
  options.environment_changes["HOME"] = base::GetHomeDir().value();
  const base::Process process = base::LaunchProcess(argv, std::move(options));
  if (!process.IsValid()) {
    PLOG(ERROR) << "Cannot start " << *launcher;
    return false;
  }
  int exit_code = -1;
  process.WaitForExitWithTimeout(timeout, &exit_code);
  LOG_IF(ERROR, exit_code != 0) << *launcher << " failed: " << exit_code;
  return exit_code == 0;
}

void OnDialed(ServerAddress address, DialCallback done, ferry::PlatformChannelEndpoint endpoint) {
  if (!endpoint.is_valid()) {
    VLOG(1) << "Failed to connect to " << address.Name() << ".";
    return std::move(done).Run(ferry::ScopedMessagePipeHandle());
  }
  std::move(done).Run(ferry::IsolatedConnection().Connect(std::move(endpoint)));
}

void Dial(ServerAddress address, DialCallback done, base::TimeDelta timeout) {
  ferry::DialServer(address.Name(), base::BindRepeating(&RunLauncher, address, timeout), timeout,
                    base::BindOnce(&OnDialed, address, std::move(done)));
}

// Returns the shorter one of `timeout` and `ExternalConstants::connection_timeout`. May block: the
// first call of `GetExternalConstants` reads a file.
base::TimeDelta WithinOwnLimit(base::TimeDelta timeout) {
  return std::min(timeout, GetExternalConstants().connection_timeout);
}

}  // namespace

void DialUpdater(ServerAddress address, base::TimeDelta timeout, DialCallback done) {
  base::ThreadPool::PostTaskAndReplyWithResult(FROM_HERE, {base::MayBlock()},
                                               base::BindOnce(&WithinOwnLimit, timeout),
                                               base::BindOnce(&Dial, address, std::move(done)));
}

}  // namespace updater
