#ifndef LUMET_UPDATER_ROLES_APP_RECOVER_H_
#define LUMET_UPDATER_ROLES_APP_RECOVER_H_

#include "lumet/updater/app/app.h"

namespace updater {

// "recover": has children put this version in the place of the whole updater, and start it. The
// applications stay registered, with all that their records hold. That of "appguid" is registered
// in any case, with the version of "browser-version", or else the known one, or else as out of
// date.
//
// Whenever this fails or is killed, there is an updater that the hourly job wakes, the old one or
// the new one, and the records are in the global prefs. All else in that file is forgotten once the
// new version is in place.
//
// Exit codes: 1 without the global prefs, 7 without a program to start, 5 and 6 when the first or
// second child couldn't be run, and otherwise that of the child that failed, such as 3 when the new
// updater doesn't answer. With 50 nothing is done, since "appguid" is no valid id.
base::scoped_refptr<App> MakeAppRecover();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_RECOVER_H_
