#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_SYSTEM_SETUP_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_SYSTEM_SETUP_H_

#include <sys/types.h>

#include "base/files/file_path.h"
#include "lumet/updater/bundle/tree_entry.h"

// What the privileged helper does for a browser. This runs as root, on a tree that the caller can
// change at any moment, and any local user may be the caller. So the bundle is opened once, all is
// done through descriptors, no link in it is followed and no mount entered, and only a private copy
// of its updater is checked and run.
//
// Results are those of protocol.h. Everything blocks.
namespace updater {

// `InstallUpdaterFromBrowser` and then `HandOverToRoot`, for a browser that the user `caller` runs.
// The bundle must be that user's or root's, and `WalkTo` must lead there.
int SetupSystemUpdater(const base::FilePath& browser_path, uid_t caller);

// Installs the updater that the browser carries in the System scope, and registers the browser as
// lying at `place`. One that claims to be a part of the updater is refused, and so is one whose
// updater takes more than 1 GiB. Whether its version will do, and whether its id is that of another
// application, is for `vdadmin` to say.
int InstallUpdaterFromBrowser(const TreeEntry& browser, const base::FilePath& place);

// Makes root the owner of the bundle and of what `caller` has in it, with modes 0755 and 0644.
// Links stay the caller's. Files are replaced by copies, since the caller can give one that is open
// a further name elsewhere. A bundle that the caller, or anybody else, could move afterwards only
// gets the modes. What is root's stays as it is, and what is somebody else's is a failure.
int HandOverToRoot(const TreeEntry& browser, const base::FilePath& place, uid_t caller);

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_SYSTEM_SETUP_H_
