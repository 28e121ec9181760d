#ifndef LUMET_UPDATER_MAINTENANCE_CHECK_FOR_UPDATES_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_CHECK_FOR_UPDATES_TASK_H_

#include <string>

#include "base/functional/callback.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service/update_service.h"

namespace updater {

using UpdateChecker = base::OnceCallback<void(UpdateService::Callback)>;

// Runs `checker` if a periodic update check is due. That is the case if the last check was long
// enough ago, and no policy forbids such checks, either always or at this time of day.
//
// Then runs `done`, whether or not there was a check, but never before this function has returned.
// The result of the check is only logged, together with `name`.
void CheckForUpdatesTask(const Configurator& config, const std::string& name, UpdateChecker checker,
                         base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_CHECK_FOR_UPDATES_TASK_H_
