#ifndef LUMET_UPDATER_BUNDLE_REPLACE_WITH_LINK_H_
#define LUMET_UPDATER_BUNDLE_REPLACE_WITH_LINK_H_

#include "base/files/file_path.h"

namespace updater {

// Makes `path` a symbolic link to `target`. Replaces whatever is at `path`, even a directory with
// all its contents. Returns true once the change has been written to the disk.
//
// The old entry or the link is at `path` at every moment. The exception is a directory on a file
// system that can't exchange two names: there, nothing is at `path` for a short time.
//
// Only one process at a time may call this for the same path. Blocks, and logs the reason for a
// failure.
bool ReplaceWithLink(const base::FilePath& path, const base::FilePath& target);

// Deletes the link at `path`, and what a process has left that was killed in `ReplaceWithLink`.
// Leaves `path` as it is if it isn't a link. Blocks, and logs the reason for a failure.
void RemoveLink(const base::FilePath& path);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_REPLACE_WITH_LINK_H_
