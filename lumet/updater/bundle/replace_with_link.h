#ifndef LUMET_UPDATER_BUNDLE_REPLACE_WITH_LINK_H_
#define LUMET_UPDATER_BUNDLE_REPLACE_WITH_LINK_H_

#include "base/files/file_path.h"

namespace updater {

// Makes `path` a symbolic link to `target`. Replaces whatever is at `path`, even a directory with
// all its contents. Returns true once the change has been written to the disk.
//
// At every moment, either the old entry or the link is at `path`. There is one exception: some file
// systems can't exchange a directory and a link. There, nothing or only a part of the old directory
// is at `path` for a short time.
//
// Only one process at a time may call this for the same path. Blocks, and logs the reason for a
// failure.
bool ReplaceWithLink(const base::FilePath& path, const base::FilePath& target);

// Deletes the link at `path`. If there is something else at `path`, leaves it there. Also deletes
// the temporary entry beside `path` that remains if a process is killed in `ReplaceWithLink`.
// Blocks, and logs the reason for a failure.
void RemoveLink(const base::FilePath& path);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_REPLACE_WITH_LINK_H_
