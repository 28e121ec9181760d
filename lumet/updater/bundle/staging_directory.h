#ifndef LUMET_UPDATER_BUNDLE_STAGING_DIRECTORY_H_
#define LUMET_UPDATER_BUNDLE_STAGING_DIRECTORY_H_

#include <sys/types.h>

#include <string>
#include <string_view>

#include "base/core/scoped_fd.h"

// A staging directory is a private directory beside a bundle, in which `StagedBundle` prepares the
// next version of that bundle. Its parent directory may belong to another user, but only this
// process's user can change what is in the staging directory.
//
// A process may be killed while it replaces a bundle "A.app". What it has left in the staging
// directory tells what has to be done:
//
//   contents            state of "A.app"                     what has to be done
//   bundle              whole, or never installed            delete the staging directory
//   bundle, old/A.app   maybe missing or partly deleted      if so, move "old/A.app" to its place
//   old/A.app           whole                                delete the staging directory
//
// The second row is for file systems that can't exchange two directories. There, the old version
// has to go before the new one can take its place. Normally the old version is moved to
// "old/A.app". If it can't be moved, the new version is moved to "old/A.app" instead, an empty
// directory "bundle" is created, and the old version is deleted. Either way, "old/A.app" is a whole
// bundle.
//
// All functions block and log nothing. `parent` and `staging` are file descriptors of directories.
namespace updater {

// The beginning of the name of each staging directory.
inline constexpr std::string_view kStagingPrefix = ".tarvel-install-";
// The names of the two entries in a staging directory. They don't end with ".app", so that programs
// that look for applications don't find the bundles in there.
inline constexpr char kCopyName[] = "bundle";
inline constexpr char kRestoreDirectory[] = "old";
// The mode that the old bundle "A.app" gets just before it is deleted. No other program gives this
// mode to a bundle. So a bundle with this mode may be partly deleted.
inline constexpr mode_t kModeOfPartlyDeleted = 01700;

// Creates a staging directory in `parent`, and sets `*name` to its name. Returns a file descriptor
// of the directory. As long as it is open, no other process deletes the directory. If the directory
// can't be created, returns an invalid descriptor and sets errno.
base::ScopedFD MakeStagingDirectory(int parent, std::string* name);

// Deletes a staging directory with "bundle" and "old" in it. Returns false if something is mounted
// in there. Also returns false if it contains anything else, because then it isn't a staging
// directory.
bool DeleteStagingDirectory(int parent, const std::string& name, int staging);

// If a process was killed while it replaced the bundle "A.app", this bundle may be missing or
// partly deleted. In this case, moves "old/A.app" from the staging directory to its place. Returns
// false if that fails, or if the staging directory can't be read.
bool RestoreBundle(int parent, int staging);

// Calls `RestoreBundle` for each staging directory in `parent` that no process uses. Then deletes
// the staging directories that were last changed more than a day ago. Younger ones are kept,
// because a loss of power could undo the last changes on the disk. Then a bundle could be missing
// again, and would have to be restored once more.
void TidyStagingDirectories(int parent);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_STAGING_DIRECTORY_H_
