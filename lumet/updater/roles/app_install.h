#ifndef LUMET_UPDATER_ROLES_APP_INSTALL_H_
#define LUMET_UPDATER_ROLES_APP_INSTALL_H_

#include "lumet/updater/app/app.h"

// The roles that install this version of the updater. They hold the setup lock while they run. They
// end with the exit code 42 if they run as the wrong user for their scope (see `WrongUser`), with
// 75 if another process holds the lock, or with a `SetupError`.
namespace updater {

// The roles "install" and "handoff", which install the updater, and then an application:
//
// 1. If files of the active version have the wrong modes or owners, they are repaired.
// 2. This version is installed, unless the active version is the same or newer. It becomes the
//    active version if there is none, or if the active one can't be started any more.
// 3. The active version installs an application: the first one that the tag names (see
//    lumet/updater/tag/tag.h), or else the one that the switch "app-id" names. With the switch
//    "offlinedir", no application is installed.
//
// The exit code is 50 if the tag or the id is invalid, and 3 if the updater couldn't register
// itself. After step 3, the exit code is the `UpdateService_Result` of installing the application.
// That is kInstallFailed if the download or the installer has failed, and kSuccess even if the
// update server had nothing to offer.
base::scoped_refptr<App> MakeAppInstall();

// The role "update". When the updater updates itself, the install script in its package runs this
// role. It installs this version as a candidate, beside the active version. The hourly job later
// tests the candidate, and makes it the active version.
base::scoped_refptr<App> MakeAppUpdate();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_INSTALL_H_
