#ifndef LUMET_UPDATER_ROLES_APP_INSTALL_H_
#define LUMET_UPDATER_ROLES_APP_INSTALL_H_

#include "lumet/updater/app/app.h"

// The roles that bring this version onto a machine. Both hold the setup lock, and end with 42 for
// the wrong user, 75 without the lock, or a `SetupError`.
namespace updater {

// "install" and "handoff". Repairs the active version if only its modes or owners have changed.
// Installs this version unless it or a newer one is active. Where none is, or none that can still
// be started, it becomes the active one. Then the active updater installs the first application of
// the tag, or else that of "app-id", if there is any. With "offlinedir" no application is
// installed.
//
// Further exit codes: 50 for a bad tag or id, 3 when the updater couldn't register itself, and the
// `UpdateService_Result` of the application, which is kInstallFailed if its download or installer
// failed. It is kSuccess also if the update server had nothing to offer.
base::scoped_refptr<App> MakeAppInstall();

// "update", which the updater's own package runs. Only installs this version beside the active one:
// later wakes let it qualify and take over.
base::scoped_refptr<App> MakeAppUpdate();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_INSTALL_H_
