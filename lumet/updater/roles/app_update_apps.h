#ifndef LUMET_UPDATER_ROLES_APP_UPDATE_APPS_H_
#define LUMET_UPDATER_ROLES_APP_UPDATE_APPS_H_

#include "lumet/updater/app/app.h"

namespace updater {

// The role "update-apps". Asks the background process to update the registered applications one
// after the other, and prints the progress to standard output. In the System scope, any user may
// run this role. The exit code is 0 even if updates have failed, 82 if no updater answers, and 42
// if root runs the role in the User scope.
base::scoped_refptr<App> MakeAppUpdateApps();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_UPDATE_APPS_H_
