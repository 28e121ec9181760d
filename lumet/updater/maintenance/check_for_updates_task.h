#ifndef LUMET_UPDATER_MAINTENANCE_CHECK_FOR_UPDATES_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_CHECK_FOR_UPDATES_TASK_H_

#include <string>

#include "base/functional/callback.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service/update_service.h"

namespace updater {

using UpdateChecker = base::OnceCallback<void(UpdateService::Callback)>;

// Runs `checker` if a periodic check is due: policy allows such checks at all and at this time of
// day, and the last one is a check period ago. `name` is for the log, which alone learns the
// result. `done` runs afterwards in either case, never within the call.
void CheckForUpdatesTask(const Configurator& config, const std::string& name, UpdateChecker checker,
                         base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_CHECK_FOR_UPDATES_TASK_H_
