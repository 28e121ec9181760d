#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_SYSTEM_SETUP_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_SYSTEM_SETUP_H_

#include <sys/types.h>

#include "base/files/file_path.h"
#include "lumet/updater/bundle/tree_entry.h"

// The work that the privileged helper does for a browser.
//
// This code runs as root, any local user may be the caller, and the caller can change the browser's
// bundle at any moment. Therefore:
// - The bundle is opened once. Everything in it is reached through file descriptors.
// - Symbolic links in the bundle are not followed, and other mounts in it are not entered.
// - Only a private copy of the bundle's updater is checked and run.
//
// All functions block. Their results are those in protocol.h.
namespace updater {

// Calls `InstallUpdaterFromBrowser` and then `HandOverToRoot` for a browser that the user `caller`
// runs. Fails if the bundle belongs neither to `caller` nor to root, or if the path leads through a
// symbolic link or ".." that a user other than root can have chosen (see `WalkTo`).
int SetupSystemUpdater(const base::FilePath& browser_path, uid_t caller);

// Installs the updater that the browser's bundle contains, for the System scope, and registers the
// browser with it. `place` is the path of the bundle, which is stored in the registration.
//
// Fails if the browser's product id is one of the updater's own, or if the updater in the bundle is
// larger than 1 GiB. `vdadmin`, which does the registration, checks the version, and whether
// another application has the same id.
int InstallUpdaterFromBrowser(const TreeEntry& browser, const base::FilePath& place);

// Makes root the owner of the bundle and of everything in it that belongs to `caller`, and sets the
// modes to 0755 and 0644. `place` is the path of the bundle, for the log.
// - Each file is replaced by a copy that belongs to root. The caller may have the old file open. If
//   root became its owner, the caller could still create a hard link to it in another folder.
// - Symbolic links keep their owner. Files that belong to root already aren't changed.
// - If anything belongs to a user other than `caller` and root, the function fails.
// - If a user other than root could move the bundle afterwards, only the modes are set.
int HandOverToRoot(const TreeEntry& browser, const base::FilePath& place, uid_t caller);

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_SYSTEM_SETUP_H_
