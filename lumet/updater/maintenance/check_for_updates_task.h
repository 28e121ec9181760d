#ifndef LUMET_UPDATER_MAINTENANCE_CHECK_FOR_UPDATES_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_CHECK_FOR_UPDATES_TASK_H_

#include <string>

#include "base/functional/callback.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service/update_service.h"

namespace updater {

using UpdateChecker = base::OnceCallback<void(UpdateService::Callback)>;

// Runs `checker` if a periodic update check is due: the policies must allow such checks, also at
// this time of day, and the last check must be long enough ago. Then runs `done`, whether or not
// there was a check, but never before this function has returned. The result is only logged,
// together with `name`.
void CheckForUpdatesTask(const Configurator& config, const std::string& name, UpdateChecker checker,
                         base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_CHECK_FOR_UPDATES_TASK_H_
