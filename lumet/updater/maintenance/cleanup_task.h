#ifndef LUMET_UPDATER_MAINTENANCE_CLEANUP_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_CLEANUP_TASK_H_

#include "base/functional/callback.h"
#include "lumet/updater/configurator/configurator.h"

namespace updater {

// Removes what nobody needs any more:
//
//   - versions of the updater that are at most N.0.0.0, where N is this one's first number less 8,
//     and older ones that can't be started any more to remove themselves
//   - temporary directories and files that are more than a day old, unless the updater `is_at_work`
//     on an application: after a sleep, or if the clock is set, what it uses looks as old
//   - cached packages of applications that aren't registered
//
// That can take minutes. Failures are only logged. `done` runs on the calling sequence, never
// within the call.
void CleanupTask(base::scoped_refptr<Configurator> config, bool is_at_work, base::OnceClosure done);

// Deletes what the updater's processes have made among this user's temporary files, unless it is
// younger than `min_age`. Blocks.
void DeleteTempFiles(const std::string& product_id, base::TimeDelta min_age);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_CLEANUP_TASK_H_
