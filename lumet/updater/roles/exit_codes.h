#ifndef LUMET_UPDATER_ROLES_EXIT_CODES_H_
#define LUMET_UPDATER_ROLES_EXIT_CODES_H_

namespace updater {

// The exit codes of the updater's roles. Some roles also end with a `SetupError` (setup/setup.h).
// The role "install" also ends with an `UpdateService_Result`, whose values overlap with the lowest
// ones here. Worker processes also end with 76 (app_worker.cc) and 85 (app_net_worker.cc).
//
// The table in docs/troubleshooting.md explains all exit codes to administrators.
enum ExitCode : int {
  kErrorNoPrefs = 1,
  kErrorFailedToSwap = 2,
  kErrorRegistrationFailed = 3,
  kErrorUninstallerLost = 5,
  kErrorInstallerLost = 6,
  kErrorNoExecutable = 7,
  kErrorNoRole = 9,
  kErrorNoInstallDirectory = 12,
  kErrorWrongUser = 42,
  kErrorServerIdle = 45,
  kErrorTagParsing = 50,
  kErrorNoSetupLock = 75,
  kErrorFailedToUninstallCompanion = 80,
  kErrorFailedToUninstallOtherVersion = 81,
  kErrorNoAnswer = 82,
};

// The message for a process that runs as the wrong user for its scope (see `WrongUser`).
inline constexpr char kWrongUserMessage[] =
    "The current user is not compatible with the current scope.";

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_EXIT_CODES_H_
