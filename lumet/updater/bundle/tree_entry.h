#ifndef LUMET_UPDATER_BUNDLE_TREE_ENTRY_H_
#define LUMET_UPDATER_BUNDLE_TREE_ENTRY_H_

#include <sys/types.h>

#include <functional>
#include <optional>
#include <string>

#include "base/core/scoped_fd.h"
#include "base/files/file_path.h"

namespace updater {

// One entry of a tree that others may change meanwhile. The descriptor only pins it: not even a
// device notices. A link is the link itself, never what it leads to. All of this blocks.
struct TreeEntry {
  // `fd` was opened with O_PATH. Nothing if it is invalid.
  static std::optional<TreeEntry> Of(base::ScopedFD fd);
  // `parent` is a directory's descriptor, or AT_FDCWD.
  static std::optional<TreeEntry> Open(int parent, const char* name);
  // Only the last component of `path` is taken as it is: links before it are followed. So this is
  // for this process's own paths; `WalkTo` opens those that others can shape.
  static std::optional<TreeEntry> Open(const base::FilePath& path);

  // What lies at `relative`, which has no "..", below this directory. Nothing if the way there
  // leads through a link or into another mount.
  std::optional<TreeEntry> Find(const base::FilePath& relative) const;

  // Leads the calling thread to this very entry, whatever has become of its name.
  std::string ProcPath() const;

  // Its name at the moment, from the root on and without links. Not absolute if there is none.
  base::FilePath CurrentPath() const;

  // Whether nobody but root can have written to it through its name. A link can't be written to.
  bool IsRootsAlone() const;

  // Whether only root can move what is in this directory, or have something else in its place.
  bool FixesEntries() const;

  // Gives mode 0755 to a directory or an executable file, and 0644 to all else but a link. What is
  // made in the directory later has no rights for others either from an access list.
  bool SetStandardMode() const;

  base::ScopedFD fd;
  // As they were when it was opened.
  mode_t mode;
  uid_t owner;
  // A file that has others may be somebody else's, linked to where it was found.
  uint32_t name_count;
  bool is_mount;
  // Whether only root can move it, or have something else in its place. `WalkTo` finds that out.
  bool is_fixed = false;
};

// Calls `visit` with the name and the entry of everything in a directory, until it answers false.
// Also false at a mount, and when `depth`, which the caller counts, is above 256.
bool ForEachEntry(int directory, int depth,
                  const std::function<bool(const char*, const TreeEntry&)>& visit);

// Whether `check` answers true for an entry and then for everything in it. Stops at the first that
// it refuses. Also false if `ForEachEntry` is.
bool IsTrueOfTree(const TreeEntry& entry, const std::function<bool(const TreeEntry&)>& check,
                  int depth = 0);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_TREE_ENTRY_H_
