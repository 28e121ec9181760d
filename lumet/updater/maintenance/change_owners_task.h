#ifndef LUMET_UPDATER_MAINTENANCE_CHANGE_OWNERS_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_CHANGE_OWNERS_TASK_H_

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "lumet/updater/state/persisted_data.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Gives the existence checkers of the System scope's applications to root, which tells the users'
// updaters to leave them alone. Only the path itself changes its owner, also if it is a link, and
// keeps its group. A path that leads through a link is left as it is, unless the link is root's and
// lies where only root can have put it.
//
// Does nothing in the User scope. `done` is posted to the calling sequence.
void ChangeOwners(base::scoped_refptr<PersistedData> persisted_data, UpdaterScope scope,
                  base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_CHANGE_OWNERS_TASK_H_
