#ifndef LUMET_UPDATER_MAINTENANCE_REMOVE_UNINSTALLED_APPS_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_REMOVE_UNINSTALLED_APPS_TASK_H_

#include <optional>
#include <string>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/history/events.h"

namespace updater {

// Returns the reason why the scope's updater should remove the registration of the application at
// `existence_checker_path`. Either the application no longer exists, or a user's updater finds out
// that root owns the application, which means that the machine's updater updates it. Returns
// std::nullopt if there is no reason, if the path is empty, or if the path can't be checked at the
// moment. Blocks.
std::optional<UninstallReason> GetUninstallPingReason(UpdaterScope scope,
                                                      const base::FilePath& existence_checker_path);

// Returns whether an installer is working on the application. `app_id` is in lower case.
using IsAppBusy = base::RepeatingCallback<bool(const std::string& app_id)>;

// Removes the registrations of all applications for which `GetUninstallPingReason` returns a
// reason, except the updater itself. If a process was killed while it replaced an application's
// bundle, first restores the bundle.
//
// Keeps the registration of an application if `is_busy` returns true: its installer may not have
// created the application yet, or may have moved it away for a moment. Removes nothing while the
// machine is shutting down.
//
// Writes each removal to the history. Also calls `UpdateClient::SendPing` to report the removal to
// the update server, unless a user still has to accept a license agreement. At present this call
// sends nothing, because `SendPing` skips all applications of the server type that the updater uses
// (see `kUpdaterServerType`).
//
// Runs `done` on the calling sequence when everything is complete, but never before this function
// has returned.
void RemoveUninstalledAppsTask(base::scoped_refptr<Configurator> config, IsAppBusy is_busy,
                               base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_REMOVE_UNINSTALLED_APPS_TASK_H_
