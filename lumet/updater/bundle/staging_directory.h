#ifndef LUMET_UPDATER_BUNDLE_STAGING_DIRECTORY_H_
#define LUMET_UPDATER_BUNDLE_STAGING_DIRECTORY_H_

#include <sys/types.h>

#include <string>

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
//   bundle, old/A.app   maybe missing or partly deleted      if so, move "old/A.app" there
//   old/A.app           whole, and the new version           delete the staging directory
//
// The second case occurs on file systems that can't exchange two directories. There the old version
// first has to go, and the new one then takes its place. Normally the old version is moved to
// "old/A.app". If it can't be moved, it is deleted, and the new version waits in "old/A.app"
// meanwhile. In both cases "old/A.app" is whole.
//
// All functions block and log nothing. `parent` and `staging` are file descriptors of directories.
namespace updater {

// These names don't end with ".app". Otherwise programs that look for applications would find the
// copy.
inline constexpr char kCopyName[] = "bundle";
inline constexpr char kRestoreDirectory[] = "old";
// The mode of "A.app" while it is being deleted. Nobody else gives a directory this mode.
inline constexpr mode_t kModeOfPartlyDeleted = 01700;

// Creates a staging directory in `parent`, and opens it. `*name` becomes its name. Other processes
// don't tidy it up as long as the returned descriptor is open. The descriptor is invalid if the
// directory can't be created, and errno has the reason.
base::ScopedFD MakeStagingDirectory(int parent, std::string* name);

// Deletes a staging directory with "bundle" and "old" in it. Returns false if something is mounted
// in there. Also returns false if it contains anything else, because then it isn't a staging
// directory.
bool DeleteStagingDirectory(int parent, const std::string& name, int staging);

// Moves "old/A.app" to its place if "A.app" is missing or partly deleted, which is the second case
// above. Returns false if that fails, or if the staging directory can't be read.
bool RestoreBundle(int parent, int staging);

// Calls `RestoreBundle` for each staging directory in `parent` that no process uses. Deletes those
// that were changed more than a day ago. A younger one may still be needed: after a loss of power,
// the disk may be in the state before the last changes.
void TidyStagingDirectories(int parent);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_STAGING_DIRECTORY_H_
