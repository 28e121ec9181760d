#ifndef LUMET_UPDATER_MAINTENANCE_HANDLE_INCONSISTENT_APPS_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_HANDLE_INCONSISTENT_APPS_TASK_H_

#include "base/functional/callback.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service/records.h"

namespace updater {

// Reads the legacy updater's tickets of a scope, and runs the callback for each before it returns.
// Answers whether they could be read.
using LegacyMigration = base::RepeatingCallback<bool(
    UpdaterScope scope, base::RepeatingCallback<void(const RegistrationRequest&)> register_app)>;

// Brings the registrations in line with the machine:
//
//   - An application that only the legacy updater knows is registered, if its id is valid and it
//     wouldn't be dropped as uninstalled right away.
//   - One whose version file names another version than is registered has been installed over: the
//     version is taken over, and reported in an install ping.
//
// `done` runs after the last ping, on the calling sequence and never within the call.
void HandleInconsistentAppsTask(base::scoped_refptr<Configurator> config,
                                const LegacyMigration& migrate_legacy_updaters,
                                base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_HANDLE_INCONSISTENT_APPS_TASK_H_
