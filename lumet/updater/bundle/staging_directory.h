#ifndef LUMET_UPDATER_BUNDLE_STAGING_DIRECTORY_H_
#define LUMET_UPDATER_BUNDLE_STAGING_DIRECTORY_H_

#include <sys/types.h>

#include <string>

#include "base/core/scoped_fd.h"

// A staging directory is a directory beside a bundle, in which `StagedBundle` has the next version
// wait. Its parent may belong to another user, but nobody else can change what is in it. That tells
// what a process was doing with "A.app" when it was killed:
//
//   bundle               copying, or deleting the old one, with which the copy had changed places
//   bundle, old/A.app    putting the copy in place, for which the old one had to make room
//   old/A.app            deleting the old one
//
// In the second case the old one is needed if there is no "A.app", or only remains of it: what
// can't be moved is deleted, and has a mode from then on that nobody else gives. Then "old/A.app"
// is the new one, and "bundle" an empty directory.
//
// All functions block and log nothing. `parent` and `staging` are descriptors of directories.
namespace updater {

// No ".app", or whoever looks for applications would find it.
inline constexpr char kCopyName[] = "bundle";
inline constexpr char kRestoreDirectory[] = "old";
inline constexpr mode_t kModeOfPartlyDeleted = 01700;

// Invalid, with the reason in errno, if there can be none. Whoever tidies up leaves it alone until
// the descriptor is closed.
base::ScopedFD MakeStagingDirectory(int parent, std::string* name);

// Also deletes the two directories above, up to something that is mounted there. Fails if it holds
// anything else, which isn't from here.
bool DeleteStagingDirectory(int parent, const std::string& name, int staging);

// Puts the old bundle back if it is needed. False if that fails, or can't be told.
bool RestoreBundle(int parent, int staging);

// Does so for all staging directories in the directory that no process uses, and deletes those of
// more than a day ago. What a younger one holds may be needed after a loss of power.
void TidyStagingDirectories(int parent);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_STAGING_DIRECTORY_H_
