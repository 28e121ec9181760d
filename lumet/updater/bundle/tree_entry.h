#ifndef LUMET_UPDATER_BUNDLE_TREE_ENTRY_H_
#define LUMET_UPDATER_BUNDLE_TREE_ENTRY_H_

#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>

#include "base/core/scoped_fd.h"
#include "base/files/file_path.h"

namespace updater {

// A file, directory or symbolic link in a directory tree that other users may change at the same
// time. `fd` refers to the entry itself, even if it is moved or replaced. It is opened with O_PATH,
// so opening a pipe or a device has no effect on it, and a symbolic link isn't followed. All
// functions block.
struct TreeEntry {
  // The owner of directories that other users could change, until root has checked what is in
  // them. Even a program there that belongs to root can be a trap: a user may have moved it in, and
  // its interpreter may be the user's own. No user has this id. `IsRootsAlone` and the launcher
  // refuse such directories, but `FixesEntries` accepts them.
  static constexpr uid_t kQuarantine = 65535;

  // Returns the entry to which `fd` refers. `fd` must have been opened with O_PATH. Returns
  // std::nullopt if it is invalid.
  static std::optional<TreeEntry> Of(base::ScopedFD fd);
  // Opens the entry `name` in the directory to which the file descriptor `parent` refers. `parent`
  // may be AT_FDCWD.
  static std::optional<TreeEntry> Open(int parent, const char* name);
  // Opens the entry at a path. Follows symbolic links except in the last component. So use this
  // only for paths that no other user can change, and `WalkTo` for all others.
  static std::optional<TreeEntry> Open(const base::FilePath& path);

  // Opens the entry at the path `relative` below this directory. The path must not contain "..".
  // Returns std::nullopt if the entry doesn't exist, or if the path leads through a symbolic link
  // or into another mount.
  std::optional<TreeEntry> Find(const base::FilePath& relative) const;

  // Returns a path in /proc by which the calling thread can open this entry, even if the entry has
  // been moved or replaced.
  std::string ProcPath() const;

  // Returns the entry's present absolute path, without symbolic links. If the entry has been
  // deleted, this is its last path, followed by " (deleted)". Returns an empty path on failure, for
  // example if the path is longer than PATH_MAX.
  base::FilePath CurrentPath() const;

  // Returns whether the entry belongs to root, and nobody but root may write to it. For a symbolic
  // link, only the owner matters.
  bool IsRootsAlone() const;

  // Returns whether only root can move or replace what is in this directory. Others may have put
  // things there before, if the directory belongs to `kQuarantine`.
  bool FixesEntries() const;

  // Sets the permission bits of a file or directory. Leaves a symbolic link as it is. Also removes
  // a directory's default access control list, which could give other users rights to files that
  // are created there later.
  bool SetMode(mode_t permissions) const;
  // Calls `SetMode` with 0755 for a directory or an executable file, and with 0644 for any other
  // file.
  bool SetStandardMode() const;

  base::ScopedFD fd;
  // The mode, the owner and the group that the entry had when it was opened.
  mode_t mode;
  uid_t owner;
  gid_t group;
  // The number of hard links. If there is more than one, a user may have linked somebody else's
  // file into this directory. Changes to the file would then show at its other place, too.
  uint32_t name_count;
  bool is_mount;
  // Whether only root can move or replace this entry. `WalkTo` sets this. It is false in an entry
  // from `Of`, `Open` or `Find`, which don't check the path.
  bool is_fixed = false;
};

// Calls `visit` with the name and the entry of everything in a directory, until `visit` returns
// false. Returns false if `visit` did, if something is mounted in the directory, or if `depth` is
// greater than 256. `depth` says how many directories the caller has entered already.
bool ForEachEntry(int directory, int depth,
                  const std::function<bool(const char*, const TreeEntry&)>& visit);

// Returns whether `check` returns true for an entry and, if that is a directory, for everything
// below it. Stops at the first entry for which `check` returns false. Also returns false if
// `ForEachEntry` does.
bool IsTrueOfTree(const TreeEntry& entry, const std::function<bool(const TreeEntry&)>& check,
                  int depth = 0);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_TREE_ENTRY_H_
