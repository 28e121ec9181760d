#ifndef LUMET_UPDATER_MAINTENANCE_REMOVE_UNINSTALLED_APPS_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_REMOVE_UNINSTALLED_APPS_TASK_H_

#include <optional>
#include <string>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/history/events.h"

namespace updater {

// Why the scope's updater should drop an application with this existence checker: it is certainly
// gone, or it has become root's and so the System scope's business. Nothing for an empty path, and
// for one that can't be looked at just now. Blocks.
std::optional<UninstallReason> GetUninstallPingReason(UpdaterScope scope,
                                                      const base::FilePath& existence_checker_path);

using IsAppBusy = base::RepeatingCallback<bool(const std::string& app_id)>;

// Drops all such applications but the updater itself, having repaired those of which a killed
// process had the bundle in hand. Each is written to the history and, unless a licence agreement is
// still to be accepted, reported in a ping. None is dropped while the machine is going down. `done`
// runs after the last ping, on the calling sequence and never within the call.
//
// One for whose id, in lower case, `is_busy` answers true stays: its installer may not have put it
// there yet, or have moved it away for a moment.
void RemoveUninstalledAppsTask(base::scoped_refptr<Configurator> config, IsAppBusy is_busy,
                               base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_REMOVE_UNINSTALLED_APPS_TASK_H_
