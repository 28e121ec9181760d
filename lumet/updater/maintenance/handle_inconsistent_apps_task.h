#ifndef LUMET_UPDATER_MAINTENANCE_HANDLE_INCONSISTENT_APPS_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_HANDLE_INCONSISTENT_APPS_TASK_H_

#include "base/functional/callback.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service/records.h"

namespace updater {

// Reads the registrations of the legacy updater ("tickets"), and calls `register_app` for each of
// them before it returns. Returns false if the registrations couldn't be read.
using LegacyMigration = base::RepeatingCallback<bool(
    UpdaterScope scope, base::RepeatingCallback<void(const RegistrationRequest&)> register_app)>;

// Corrects registrations that don't match what is installed on this machine:
//
// - Registers applications that only the legacy updater knows. Skips invalid IDs, and applications
//   that `RemoveUninstalledAppsTask` would remove again.
// - If an application's version file names another version than the one that is registered, a user
//   has installed that version without the updater. Then registers that version, and calls
//   `UpdateClient::SendPing` to report the installation to the update server. At present this call
//   sends nothing, because `SendPing` skips all applications of the server type that the updater
//   uses (see `kUpdaterServerType`).
//
// Runs `done` on the calling sequence when everything is complete, but never before this function
// has returned.
void HandleInconsistentAppsTask(base::scoped_refptr<Configurator> config,
                                const LegacyMigration& migrate_legacy_updaters,
                                base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_HANDLE_INCONSISTENT_APPS_TASK_H_
