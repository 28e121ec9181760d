#ifndef LUMET_UPDATER_ROLES_APP_WAKE_H_
#define LUMET_UPDATER_ROLES_APP_WAKE_H_

#include "lumet/updater/app/app.h"

// What the hourly job runs: systemd starts a process with the switch "wake-all". That process
// starts the program of each installed version with the switch "wake". Each of these programs calls
// `Run` on the internal service of its own version.
namespace updater {

// The role "wake". Ends with 0 when the call of `Run` has ended, even if it has failed.
base::scoped_refptr<App> MakeAppWake();

// The role "wake-all". Starts the installed versions one after the other, and waits for each at
// most ten minutes. Ends with 0 even if they fail, and with 12 if the scope has no install
// directory, because the user has no home directory.
base::scoped_refptr<App> MakeAppWakeAll();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_WAKE_H_
