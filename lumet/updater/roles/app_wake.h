#ifndef LUMET_UPDATER_ROLES_APP_WAKE_H_
#define LUMET_UPDATER_ROLES_APP_WAKE_H_

#include "lumet/updater/app/app.h"

// What happens every hour: the wake job runs "wake-all", that runs "wake" of each version, and that
// calls `Run` on its version's internal service.
namespace updater {

// Ends with 0 when `Run` has ended, however.
base::scoped_refptr<App> MakeAppWake();

// Wakes the installed versions one after the other, and waits ten minutes at most for each. Ends
// with 0 whatever they did, or with 12 if the scope can have no install directory.
base::scoped_refptr<App> MakeAppWakeAll();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_WAKE_H_
