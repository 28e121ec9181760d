#ifndef LUMET_UPDATER_ROLES_EXIT_CODES_H_
#define LUMET_UPDATER_ROLES_EXIT_CODES_H_

namespace updater {

// How the roles of the updater fail. Besides these they pass on those of setup/setup.h, and the
// install role an `UpdateService_Result`, whose numbers overlap the low ones here.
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

// What the wrong user is told.
inline constexpr char kWrongUserMessage[] =
    "The current user is not compatible with the current scope.";

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_EXIT_CODES_H_
