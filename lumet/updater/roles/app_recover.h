#ifndef LUMET_UPDATER_ROLES_APP_RECOVER_H_
#define LUMET_UPDATER_ROLES_APP_RECOVER_H_

#include "lumet/updater/app/app.h"

namespace updater {

// The role "recover", which repairs a broken updater. Child processes replace the whole updater by
// this version, and start it. The applications stay registered, with everything that their records
// contain. The application that the switch "appguid" names is registered in any case. Its version
// is that of the switch "browser-version", or else the one that was registered before. If there is
// neither, it is registered as out of date.
//
// If this process fails or is killed, there is still an updater, the old or the new one, with its
// hourly job, and the global prefs contain the applications' records. Everything else in the prefs
// is deleted once the new version is installed.
//
// Exit codes:
// - 1 if the global prefs can't be opened
// - 5 if the uninstaller can't be run, and 6 if the installer can't be run. These are the child
//   processes.
// - 7 if the program of this process has been deleted
// - 50 if "appguid" isn't a valid id. Nothing is changed then.
// - otherwise the exit code of the child process that has failed, for example 3 if the new updater
//   doesn't answer
base::scoped_refptr<App> MakeAppRecover();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_RECOVER_H_
