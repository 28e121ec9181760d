/*
 * Opens the entries of a directory tree as descriptors and works on them through those, so a path
 * that changes meanwhile doesn't lead to another entry. Both `Open` functions end in `Of`, which
 * records mode, owner and mount state once; the checks rely on that record and don't ask the file
 * system again. `ForEachEntry` and `IsTrueOfTree` call each other to go down a tree, and stop at
 * the first failure.
 */
#include "lumet/updater/bundle/tree_entry.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/strings/string_number_conversions.h"

namespace updater {
namespace {

// Bounds the recursion, which keeps descriptors open at each level. A directory at depth 256 is
// still listed, one at depth 257 fails with ELOOP.
constexpr int kMaxDepth = 256;

}  // namespace

std::optional<TreeEntry> TreeEntry::Of(base::ScopedFD fd) {
  struct statx info;
  // After a failed `openat` the descriptor is invalid and `statx` is skipped, so the caller still
  // finds the errno of `openat`.
  if (!fd.is_valid() ||
      statx(fd.get(), "", AT_EMPTY_PATH,
            STATX_TYPE | STATX_MODE | STATX_UID | STATX_GID | STATX_NLINK, &info) != 0) {
    return std::nullopt;
  }
  return TreeEntry{std::move(fd),  info.stx_mode,
                   info.stx_uid,   info.stx_gid,
                   info.stx_nlink, (info.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0};
}

std::optional<TreeEntry> TreeEntry::Open(int parent, const char* name) {
  return Of(base::ScopedFD(openat(parent, name, O_PATH | O_NOFOLLOW | O_CLOEXEC)));
}

std::optional<TreeEntry> TreeEntry::Open(const base::FilePath& path) {
  // With a slash at the end, as in "dir/link/", the kernel would follow the link despite
  // O_NOFOLLOW.
  return Open(AT_FDCWD, path.StripTrailingSeparators().value().c_str());
}

std::optional<TreeEntry> TreeEntry::Find(const base::FilePath& relative) const {
  std::optional<TreeEntry> entry;
  for (const std::string& name : relative.SplitComponents()) {
    // If the previous component is a symbolic link, `Open` fails, since a link's descriptor isn't a
    // directory.
    entry = Open(entry ? entry->fd.get() : fd.get(), name.c_str());
    if (!entry || entry->is_mount) return std::nullopt;
  }
  return entry;
}

// Uses "/proc/thread-self", because the calling thread may have a file descriptor table of its own.
// "/proc/self" shows the file descriptors of the main thread.
std::string TreeEntry::ProcPath() const {
  return "/proc/thread-self/fd/" + base::NumberToString(fd.get());
}

base::FilePath TreeEntry::CurrentPath() const {
  char place[PATH_MAX];
  const ssize_t length = readlink(ProcPath().c_str(), place, sizeof(place));
  return base::FilePath(std::string(place, length > 0 ? static_cast<size_t>(length) : 0));
}

// If an access control list lets another user write, the group's write bit is set as well. So
// checking the mode is enough.
bool TreeEntry::IsRootsAlone() const {
  // Linux reports the mode 0777 for symbolic links, so checking their write bits would refuse
  // every link.
  return owner == 0 && (S_ISLNK(mode) || !(mode & (S_IWGRP | S_IWOTH)));
}

bool TreeEntry::FixesEntries() const {
  return is_fixed && (owner == 0 || owner == kQuarantine) && !(mode & (S_IWGRP | S_IWOTH));
}

bool TreeEntry::SetMode(mode_t permissions) const {
  if (S_ISLNK(mode)) return true;
  // `fchmod` doesn't accept a descriptor opened with O_PATH, so the change goes through /proc.
  const std::string path = ProcPath();
  // ENODATA and ENOTSUP mean that there is no default list to remove. After any other error the
  // mode stays unchanged.
  const bool has_plain_entries = !S_ISDIR(mode) ||
                                 removexattr(path.c_str(), "system.posix_acl_default") == 0 ||
                                 errno == ENODATA || errno == ENOTSUP;
  return has_plain_entries && chmod(path.c_str(), permissions) == 0;
}

bool TreeEntry::SetStandardMode() const {
  // One execute bit is enough: 0700 becomes 0755, while 0600 becomes 0644.
  return SetMode(S_ISDIR(mode) || (mode & 0111) ? 0755 : 0644);
}

bool ForEachEntry(int directory, int depth,
                  const std::function<bool(const char*, const TreeEntry&)>& visit) {
  // Opens the directory anew as ".", since a descriptor opened with O_PATH can't be listed.
  base::DirectoryReader names(directory, ".", /*follows_link=*/false);
  // Set after the constructor, which may change errno itself.
  if (depth > kMaxDepth) errno = ELOOP;
  if (depth > kMaxDepth || !names.IsValid()) return false;
  while (const char* name = names.Next()) {
    const std::optional<TreeEntry> entry = TreeEntry::Open(names.fd(), name);
    if (entry && entry->is_mount) errno = EXDEV;
    if (!entry || entry->is_mount || !visit(name, *entry)) {
      VLOG(1) << "Stopped at " << name;
      return false;
    }
  }
  // A listing that broke off with an error must not pass for a complete one.
  return errno == 0;
}

bool IsTrueOfTree(const TreeEntry& entry, const std::function<bool(const TreeEntry&)>& check,
                  int depth) {
  const auto is_true_of_child = [&](const char*, const TreeEntry& child) {
    return IsTrueOfTree(child, check, depth + 1);
  };
  return check(entry) &&
         (!S_ISDIR(entry.mode) || ForEachEntry(entry.fd.get(), depth, is_true_of_child));
}

}  // namespace updater
