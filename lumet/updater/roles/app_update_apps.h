#ifndef LUMET_UPDATER_ROLES_APP_UPDATE_APPS_H_
#define LUMET_UPDATER_ROLES_APP_UPDATE_APPS_H_

#include "lumet/updater/app/app.h"

namespace updater {

// "update-apps": has the server update each registered application in turn, and tells on standard
// output how it goes. Any user may ask that of the System scope. Ends with 0 whatever became of the
// updates, with 82 when no updater answers, and with 42 for root in the User scope.
base::scoped_refptr<App> MakeAppUpdateApps();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_UPDATE_APPS_H_
