#ifndef LUMET_UPDATER_ROLES_APP_UNINSTALL_H_
#define LUMET_UPDATER_ROLES_APP_UNINSTALL_H_

#include "lumet/updater/app/app.h"
#include "lumet/updater/configurator/configurator.h"

// The roles that take the updater away. Both hold this version's setup lock, and end with 42 for
// the wrong user and 75 without the lock.
namespace updater {

// Beside "uninstall", for a recovery.
inline constexpr char kForRecoverySwitch[] = "for-recovery";

// Removes the wake job, the enterprise companion, in the System scope, all other versions, and then
// everything that `Uninstall` removes, and the updater's temporary files; the applications stay.
// Without "uninstall" it does so only if `ShouldUninstall`. It holds the global prefs meanwhile,
// and ends with 1 if a server keeps them.
//
// Every step is tried. The exit code is 23 if the wake job stayed, or else that of `Uninstall`, or
// else 81 if another version stayed, or else 80 if the companion failed.
//
// For a recovery this version is installed first, and stays with the wake job and the global prefs.
// Only if that fails is the exit code not 0, and then nothing is removed.
base::scoped_refptr<App> MakeAppUninstall();

// Removes only this version's directory.
base::scoped_refptr<App> MakeAppUninstallSelf();

// Whether no application needs the updater, and none is to be expected: policy forces none, and
// there were some once, or the server has been started 25 times without any.
bool ShouldUninstall(const Configurator& config, int server_starts);

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_UNINSTALL_H_
