#ifndef LUMET_UPDATER_ROLES_APP_RECOVER_H_
#define LUMET_UPDATER_ROLES_APP_RECOVER_H_

#include "lumet/updater/app/app.h"

namespace updater {

// The role "recover", which repairs a broken updater. Its child processes replace the whole updater
// with this version, and start it.
//
// All applications stay registered, with everything that their records contain. If the switch
// "appguid" names an application that isn't registered, it is registered as well. The switch
// "browser-version" sets the version of this application. Without this switch, the application
// keeps its registered version. If it has none, it is registered as out of date.
//
// If this process fails or is killed, there is still an updater, the old or the new one, with its
// hourly job. The global prefs still contain the applications' records, and whether a user has to
// accept the license agreement. Everything else in the prefs is deleted once the new version is
// installed.
//
// Exit codes:
// - 1 if the global prefs can't be opened
// - 5 if the first child process, the uninstaller, can't be run
// - 6 if the second child process, the installer, can't be run
// - 7 if the program of this process has been deleted
// - 50 if "appguid" isn't a valid id. In this case, nothing is changed.
// - otherwise the exit code of the child process that has failed, for example 3 if the new updater
//   doesn't answer
base::scoped_refptr<App> MakeAppRecover();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_RECOVER_H_
