#ifndef LUMET_UPDATER_ROLES_APP_RECOVER_H_
#define LUMET_UPDATER_ROLES_APP_RECOVER_H_

#include "lumet/updater/app/app.h"

namespace updater {

// "recover": has children uninstall the updater and install this version. The applications stay
// registered, with all that their records hold. That of "appguid" is registered in any case, with
// the version of "browser-version", or else the known one, or else as out of date.
//
// The records are in the global prefs at every moment, so the next updater finds them also if this
// fails or is killed. All else in that file is forgotten once the uninstall has worked.
//
// Exit codes: 1 without the global prefs, 7 without a program to start, 5 and 6 when the first or
// second child couldn't be run, and otherwise that of the child that failed, such as 3 when the new
// updater doesn't answer. With 50 nothing is done, since "appguid" is no valid id.
base::scoped_refptr<App> MakeAppRecover();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_RECOVER_H_
