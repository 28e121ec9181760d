#include "lumet/updater/bundle/copy_dir.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <optional>

#include "base/core/scoped_blocking_call.h"
#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"

namespace updater {
namespace {

constexpr int kMaxDepth = 256;

// One entry of a tree. The descriptor only pins it: not even a device notices.
struct Entry {
  static std::optional<Entry> Open(int parent, const char* name) {
    base::ScopedFD fd(openat(parent, name, O_PATH | O_NOFOLLOW | O_CLOEXEC));
    struct statx info;
    if (!fd.is_valid() || statx(fd.get(), "", AT_EMPTY_PATH, STATX_TYPE | STATX_MODE, &info) != 0)
      return std::nullopt;
    return Entry{std::move(fd), info.stx_mode, (info.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0};
  }

  // Leads to this very entry, whatever has become of its name.
  std::string Path() const { return "/proc/self/fd/" + base::NumberToString(fd.get()); }

  base::ScopedFD fd;
  mode_t mode;
  bool is_mount;
};

// Calls `visit` with the name and the entry of everything in a directory, until it answers false.
template <typename Visit>
bool ForEachEntry(int directory, int depth, Visit visit) {
  base::DirectoryReader names(directory, ".", /*follows_link=*/false);
  if (depth > kMaxDepth || !names.IsValid()) return false;
  while (const char* name = names.Next()) {
    const std::optional<Entry> entry = Entry::Open(names.fd(), name);
    if (!entry || entry->is_mount || !visit(name, *entry)) {
      VLOG(1) << "Stopped at " << name;
      return false;
    }
  }
  return errno == 0;
}

bool CopyRegularFile(const Entry& from, int to_parent, const char* name, mode_t allowed) {
  base::File source(open(from.Path().c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (!source.IsValid()) return false;
  base::File copy(openat(to_parent, name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  const mode_t mode = from.mode & S_IXUSR ? allowed : allowed & 0666;
  return copy.IsValid() && base::CopyFileContents(source, copy) &&
         fchmod(copy.GetPlatformFile(), mode) == 0 && copy.Flush();
}

bool CopyLink(const Entry& from, int to_parent, const char* name) {
  std::array<char, PATH_MAX> target = {};
  return readlinkat(from.fd.get(), "", target.data(), target.size() - 1) > 0 &&
         symlinkat(target.data(), to_parent, name) == 0;
}

bool CopyDirectory(int from, int to_parent, const char* name, mode_t allowed, int depth) {
  if (mkdirat(to_parent, name, 0700) != 0) return false;
  base::File copy(openat(to_parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  const int to = copy.GetPlatformFile();
  const auto copy_entry = [&](const char* entry_name, const Entry& entry) {
    switch (entry.mode & S_IFMT) {
      case S_IFREG:
        return CopyRegularFile(entry, to, entry_name, allowed);
      case S_IFLNK:
        return CopyLink(entry, to, entry_name);
      case S_IFDIR:
        return CopyDirectory(entry.fd.get(), to, entry_name, allowed, depth + 1);
      default:
        return false;
    }
  };
  return copy.IsValid() && ForEachEntry(from, depth, copy_entry) && fchmod(to, allowed) == 0 &&
         copy.Flush();
}

bool SetPermissions(const Entry& entry, const base::FilePath& path, int depth) {
  if (S_ISLNK(entry.mode)) return true;
  const bool is_directory = S_ISDIR(entry.mode);
  if (chmod(entry.Path().c_str(), is_directory || (entry.mode & 0111) ? 0755 : 0644) != 0) {
    VPLOG(2) << "Couldn't set file permissions for: " << path;
    return false;
  }
  return !is_directory ||
         ForEachEntry(entry.fd.get(), depth, [&](const char* name, const Entry& child) {
           return SetPermissions(child, path.Append(name), depth + 1);
         });
}

}  // namespace

bool CopyDir(const base::FilePath& source, const base::FilePath& destination, bool world_readable) {
  const std::optional<Entry> from =
      Entry::Open(AT_FDCWD, source.StripTrailingSeparators().value().c_str());
  const base::ScopedFD to(open(destination.value().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  return from && S_ISDIR(from->mode) && to.is_valid() &&
         CopyDirAt(from->fd.get(), to.get(), source.BaseName().value(), world_readable);
}

bool CopyDirAt(int source, int destination, const std::string& name, bool world_readable) {
  const base::ScopedBlockingCall blocking_call(FROM_HERE, base::BlockingType::kMayBlock);
  return CopyDirectory(source, destination, name.c_str(), world_readable ? 0755 : 0700, 0);
}

bool SetPermissionsRecursive(const base::FilePath& path) {
  const base::ScopedBlockingCall blocking_call(FROM_HERE, base::BlockingType::kMayBlock);
  const std::optional<Entry> entry =
      Entry::Open(AT_FDCWD, path.StripTrailingSeparators().value().c_str());
  if (!entry) VPLOG(2) << "Couldn't stat: " << path;
  return entry && SetPermissions(*entry, path, 0);
}

}  // namespace updater
