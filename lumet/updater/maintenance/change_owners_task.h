#ifndef LUMET_UPDATER_MAINTENANCE_CHANGE_OWNERS_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_CHANGE_OWNERS_TASK_H_

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "lumet/updater/state/persisted_data.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Gives the System scope's applications to root, which tells the users' updaters to leave them
// alone. Only the directory that is the existence checker changes its owner, and keeps its group.
//
// Root's programs trust what is root's, wherever it lies. So nothing changes where its owner could
// move it afterwards, to /tmp for one. Links and files stay as they are everywhere: whoever has a
// file open can give it a further name.
//
// Does nothing in the User scope. `done` is posted to the calling sequence.
void ChangeOwners(base::scoped_refptr<PersistedData> persisted_data, UpdaterScope scope,
                  base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_CHANGE_OWNERS_TASK_H_
