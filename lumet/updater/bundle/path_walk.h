#ifndef LUMET_UPDATER_BUNDLE_PATH_WALK_H_
#define LUMET_UPDATER_BUNDLE_PATH_WALK_H_

#include <optional>

#include "base/files/file_path.h"
#include "lumet/updater/bundle/tree_entry.h"

namespace updater {

// What `WalkTo` does if the last component of a path is a symbolic link.
enum class LastLink {
  kKeep,    // Opens the link itself.
  kFollow,  // Follows the link.
};

// Opens the file or directory at an absolute path. Root can use this for paths that an ordinary
// user has chosen, or that lead through that user's folders. With `open`, such a user could put a
// symbolic link into the path, and lead root to somebody else's files.
//
// After that, use only the returned entry, and not the path: `entry->ProcPath()` still leads to the
// same file if a user changes the path.
//
// If root calls this function, it fails rather than let an ordinary user choose where the path
// leads:
// - It follows a symbolic link or ".." only if nobody but root can have changed the directories
//   that it has passed so far.
// - On a file system that is mounted with "nosuid", it follows neither, since the disk may be a
//   user's own. An exception is a file system that /etc/fstab lists and that only root can mount.
// - It never enters a file system of the type "proc". A link there can belong to root although a
//   user has chosen where it leads, for example the link to a process's working directory.
//
// Processes of other users follow all links, since such a process can do no more than its user can.
//
// Returns std::nullopt, with the reason in errno, if the path can't be opened. Two values have a
// special meaning:
//
//   ELOOP      One of the rules above forbids following the path.
//   ENOMEDIUM  Nothing is at the path, but it may lie on an unmounted disk. Usually, /etc/fstab
//              lists that disk for a directory on the path, or for the source of a bind mount.
//
// If /etc/fstab lists the disk, ENOMEDIUM is returned until the disk is mounted, or until its line
// is deleted. If a disk that is mounted on demand can't be mounted, the next attempt is made after
// a minute at the earliest.
//
// Logs nothing. Blocks until the file systems on the path respond, which can take forever. Use
// `InspectWithTimeout` to limit the time.
std::optional<TreeEntry> WalkTo(const base::FilePath& path, LastLink last_link = LastLink::kKeep);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_PATH_WALK_H_
