#ifndef LUMET_UPDATER_MAINTENANCE_CHANGE_OWNERS_TASK_H_
#define LUMET_UPDATER_MAINTENANCE_CHANGE_OWNERS_TASK_H_

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "lumet/updater/state/persisted_data.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Makes root the owner of the folders of all applications in the System scope. This tells the
// updaters of individual users that the machine's updater updates these applications. Only the
// folder at the application's `existence_checker_path` gets a new owner. Its group and its contents
// don't change.
//
// Programs of root trust files and directories that belong to root, wherever they are. So a
// directory keeps its owner if another user could move it afterwards, for example to "/tmp". Links
// and files always keep their owner, since a user who has a file open can create another hard link
// to it.
//
// Does nothing in the User scope. Posts `done` to the calling sequence.
void ChangeOwners(base::scoped_refptr<PersistedData> persisted_data, UpdaterScope scope,
                  base::OnceClosure done);

}  // namespace updater

#endif  // LUMET_UPDATER_MAINTENANCE_CHANGE_OWNERS_TASK_H_
