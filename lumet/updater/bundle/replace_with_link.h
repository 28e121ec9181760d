#ifndef LUMET_UPDATER_BUNDLE_REPLACE_WITH_LINK_H_
#define LUMET_UPDATER_BUNDLE_REPLACE_WITH_LINK_H_

#include "base/files/file_path.h"

namespace updater {

// Makes `path` a symbolic link to `target`, in place of whatever is there, also of a directory. The
// name leads to the old or the new at every moment, unless a directory is on a file system that
// can't exchange two names. The change has reached the disk. One process at a time for one path.
// Blocks, and logs why it fails.
bool ReplaceWithLink(const base::FilePath& path, const base::FilePath& target);

// Deletes that link, and what a process has left that was killed while it made it. Anything else at
// `path` stays. Blocks, and logs why it fails.
void RemoveLink(const base::FilePath& path);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_REPLACE_WITH_LINK_H_
