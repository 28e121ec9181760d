#ifndef LUMET_UPDATER_MAINTENANCE_CLEANUP_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_CLEANUP_TASK_H_

#include "base/functional/callback.h"
#include "lumet/updater/configurator/configurator.h"

namespace updater {

// Deletes what isn't needed any more:
//
// - Very old versions of the updater. For example, version 15.x deletes all versions up to 7.0.0.0.
// - Other old versions of the updater if they can't be started any more, and so can't uninstall
//   themselves.
// - Temporary files and folders that are more than a day old.
// - Cached packages of applications that aren't registered.
//
// `is_at_work` tells whether the updater is installing or updating an application. If so, no
// temporary files are deleted: after the machine has slept or the clock was set, even files that
// are in use can look a day old.
//
// This can take minutes. Failures are only logged. Runs `done` on the calling sequence, but never
// before this function has returned.
void CleanupTask(base::scoped_refptr<Configurator> config, bool is_at_work, base::OnceClosure done);

// Deletes the temporary files and folders that the updater's processes have created for this user,
// if they are at least `min_age` old. Blocks.
void DeleteTempFiles(const std::string& product_id, base::TimeDelta min_age);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_CLEANUP_TASK_H_
