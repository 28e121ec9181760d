#ifndef LUMET_UPDATER_BUNDLE_PATH_WALK_H_
#define LUMET_UPDATER_BUNDLE_PATH_WALK_H_

#include <optional>

#include "base/files/file_path.h"
#include "lumet/updater/bundle/tree_entry.h"

namespace updater {

// What becomes of a link that a path ends with.
enum class LastLink {
  kKeep,    // It is opened itself.
  kFollow,  // It is followed like those on the way.
};

// Opens what an absolute path names, as root may do it with a path that somebody else has chosen,
// or that leads through that user's folders. Everything that follows is done through the entry:
// `entry->ProcPath()` leads to it and to nothing else. A pipe or a device doesn't notice.
//
// A link of root's is followed as long as nobody but root can have shaped the directories so far.
// Behind the first that somebody else can change, every link and every ".." ends the walk. So they
// do on a "nosuid" file system, which may be a user's own, unless root has it mounted there by
// /etc/fstab. A mount of /proc anywhere ends the walk itself: its links belong to root and lead
// where their process wants.
//
// Nothing, with the reason in errno, if the way is missing or barred: ELOOP says barred. ENOMEDIUM
// says that what is missing may lie on a disk: /etc/fstab lists one for a place above, and none is
// mounted there. The source of a bind mount in that table counts like its place. That holds until
// the line is deleted, also if the disk will never come back. A disk that should be mounted on
// demand, and can't be, is asked for again after a minute.
//
// Blocks, as long as the file systems on the way like: `InspectWithTimeout` is there for that. Logs
// nothing.
//
// A process of another user has no more to lose than that user has, and follows their links.
std::optional<TreeEntry> WalkTo(const base::FilePath& path, LastLink last_link = LastLink::kKeep);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_PATH_WALK_H_
