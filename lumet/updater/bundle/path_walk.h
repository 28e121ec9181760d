#ifndef LUMET_UPDATER_BUNDLE_PATH_WALK_H_
#define LUMET_UPDATER_BUNDLE_PATH_WALK_H_

#include <optional>

#include "base/files/file_path.h"
#include "lumet/updater/bundle/tree_entry.h"

namespace updater {

// Opens what an absolute path names, as root may do it with a path that somebody else has chosen,
// or that leads through his folders. Everything that follows is done through the entry:
// `entry->Path()` leads to it and to nothing else.
//
// The last component is taken as it is: a link is not followed, and a pipe or a device doesn't
// notice. On the way, a link of root's is followed as long as nobody but root can have shaped the
// directories so far. Behind the first that somebody else can change, every link and every ".."
// ends the walk, and so does a mount of /proc anywhere, whose links belong to root and lead where
// their process wants.
//
// Nothing, with the reason in errno, if the way is missing or barred: ELOOP says barred. Blocks, as
// long as the file systems on the way like; logs nothing.
//
// A process of another user has no more to lose than he has himself, and follows his links.
std::optional<TreeEntry> WalkTo(const base::FilePath& path);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_PATH_WALK_H_
