#ifndef LUMET_UPDATER_ROLES_APP_UNINSTALL_H_
#define LUMET_UPDATER_ROLES_APP_UNINSTALL_H_

#include "lumet/updater/app/app.h"
#include "lumet/updater/configurator/configurator.h"

// The roles that remove the updater. They hold the setup lock of this version while they run. They
// end with the exit code 42 if they run as the wrong user for their scope (see `WrongUser`), and
// with 75 if another process holds the lock.
namespace updater {

// With this switch, the role "uninstall" replaces the updater instead of removing it (see
// `MakeAppUninstall`). The role "recover" uses it.
inline constexpr char kForRecoverySwitch[] = "for-recovery";

// The roles "uninstall" and "uninstall-if-unused". They remove the hourly job, all versions of the
// updater with everything that `Uninstall` removes, and the updater's temporary files. In the
// System scope they also uninstall the enterprise companion. The applications stay.
//
// "uninstall-if-unused" does nothing unless `ShouldUninstall` returns true. Both roles keep the
// global prefs open while they run. They end with 1 if another process doesn't close the prefs in
// time.
//
// If one step fails, the others are still carried out. The exit code is the first error in this
// list:
// - 23 if stopping or removing the hourly job has failed
// - the error of `Uninstall`
// - 81 if deleting another version has failed
// - 80 if the uninstaller of the enterprise companion has failed
//
// With `kForRecoverySwitch`, "uninstall" first installs this version. Then it removes everything
// except this version, the hourly job and the global prefs. If the installation fails, nothing is
// removed, and the exit code is the error of the installation. Otherwise the exit code is 0.
base::scoped_refptr<App> MakeAppUninstall();

// The role "uninstall-self". Removes only the directory of this version.
base::scoped_refptr<App> MakeAppUninstallSelf();

// Returns whether the updater should uninstall itself. Three conditions must hold:
// - Only the updater's own programs are registered.
// - No policy demands that an application is installed.
// - A client has registered another application before, or the background process has been started
//   in 25 different hours.
bool ShouldUninstall(const Configurator& config, int server_starts);

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_UNINSTALL_H_
