#ifndef LUMET_UPDATER_ROLES_APP_RECOVER_H_
#define LUMET_UPDATER_ROLES_APP_RECOVER_H_

#include "lumet/updater/app/app.h"

namespace updater {

// "recover": notes the registered applications, has children uninstall the updater and install this
// version, and registers the applications again. That of "appguid" is registered in any case, with
// the version of "browser-version".
//
// Exit codes: 1 without the global prefs, 7 without a program to start, 5 and 6 when the first or
// second child couldn't be run, and otherwise that of the child that failed. The registrations are
// then left in the global prefs, where the next updater finds them.
base::scoped_refptr<App> MakeAppRecover();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_RECOVER_H_
