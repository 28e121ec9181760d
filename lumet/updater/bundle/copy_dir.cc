#include "lumet/updater/bundle/copy_dir.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <optional>

#include "base/core/scoped_blocking_call.h"
#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/file_util.h"

namespace updater {
namespace {

constexpr int64_t kSizeOfEntry = 4096;

bool TakeFrom(int64_t& bytes_left, int64_t size) {
  if (size > bytes_left) {
    errno = EFBIG;
    return false;
  }
  bytes_left -= size;
  return true;
}

// Copies at most `size` bytes, even if another process makes the file longer at the same time.
bool CopyUpTo(int64_t size, base::File& from, base::File& to) {
  std::array<uint8_t, 32768> buffer;
  for (size_t left = static_cast<size_t>(size); left > 0;) {
    const std::optional<size_t> count =
        from.ReadAtCurrentPos(std::span(buffer).first(std::min(left, buffer.size())));
    if (!count || *count == 0) return count.has_value();
    if (!to.WriteAtCurrentPosAndCheck(std::span(buffer).first(*count))) return false;
    left -= *count;
  }
  return true;
}

// Returns the times for a copy of `entry`, as `futimens` takes them. The copy gets the modification
// time of `entry`, and keeps its own access time.
std::array<timespec, 2> TimesOf(int entry) {
  constexpr timespec kOmitted = {.tv_sec = 0, .tv_nsec = UTIME_OMIT};
  struct stat info;
  return {kOmitted, fstat(entry, &info) == 0 ? info.st_mtim : kOmitted};
}

// Sets the mode of a copy, and gives it the modification time of the original. For a directory,
// this must be called after everything was copied into it, because each new entry changes its
// modification time. A failure to set the time is ignored, because some file systems can't store
// all times.
bool SetAttributes(int copy, int from, mode_t mode) {
  futimens(copy, TimesOf(from).data());
  return fchmod(copy, mode) == 0;
}

bool CopyRegularFile(const TreeEntry& from, int to_parent, const char* name, mode_t mode,
                     int64_t& bytes_left) {
  base::File source(open(from.ProcPath().c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  const int64_t size = source.IsValid() ? source.GetLength() : -1;
  if (size < 0 || !TakeFrom(bytes_left, size)) return false;
  base::File copy(openat(to_parent, name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  return copy.IsValid() && CopyUpTo(size, source, copy) &&
         SetAttributes(copy.GetPlatformFile(), from.fd.get(), mode);
}

bool CopyLink(const TreeEntry& from, int to_parent, const char* name) {
  std::array<char, PATH_MAX> target = {};
  if (readlinkat(from.fd.get(), "", target.data(), target.size() - 1) <= 0 ||
      symlinkat(target.data(), to_parent, name) != 0) {
    return false;
  }
  utimensat(to_parent, name, TimesOf(from.fd.get()).data(), AT_SYMLINK_NOFOLLOW);
  return true;
}

bool CopyDirectory(int from, int to_parent, const char* name, mode_t allowed, int depth,
                   int64_t& bytes_left) {
  if (mkdirat(to_parent, name, 0700) != 0) return false;
  const base::ScopedFD copy(
      openat(to_parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  const int to = copy.get();
  const auto copy_entry = [&](const char* entry_name, const TreeEntry& entry) {
    if (!TakeFrom(bytes_left, kSizeOfEntry)) return false;
    switch (entry.mode & S_IFMT) {
      case S_IFREG:
        return CopyRegularFile(entry, to, entry_name,
                               entry.mode & S_IXUSR ? allowed : allowed & 0666, bytes_left);
      case S_IFLNK:
        return CopyLink(entry, to, entry_name);
      case S_IFDIR:
        return CopyDirectory(entry.fd.get(), to, entry_name, allowed, depth + 1, bytes_left);
      default:
        errno = ENOTSUP;
        return false;
    }
  };
  return copy.is_valid() && ForEachEntry(from, depth, copy_entry) &&
         SetAttributes(to, from, allowed);
}

bool Flush(const TreeEntry& entry) {
  return S_ISLNK(entry.mode) ||
         base::File(open(entry.ProcPath().c_str(), O_RDONLY | O_CLOEXEC)).Flush();
}

bool FlushCopy(int parent, const char* name) {
  const std::optional<TreeEntry> copy = TreeEntry::Open(parent, name);
  return copy && IsTrueOfTree(*copy, &Flush);
}

// Writes all changes of a file system to the disk at once, which is much faster than flushing many
// files one by one.
//
// If this function returns false, the caller has to flush each of its files instead. There are two
// reasons for that:
// - `syncfs` fails if any file of the file system can't be written, even if the caller has nothing
//   to do with this file.
// - On some file systems, `syncfs` succeeds although files may not be on the disk. FUSE doesn't
//   pass the request on to the program that serves the file system, and an overlay doesn't report
//   the errors of the file system below it.
bool FlushFileSystem(int directory) {
  constexpr long kUnreliable[] = {FUSE_SUPER_MAGIC, OVERLAYFS_SUPER_MAGIC, ECRYPTFS_SUPER_MAGIC};
  struct statfs info;
  return fstatfs(directory, &info) == 0 && std::ranges::count(kUnreliable, info.f_type) == 0 &&
         syncfs(directory) == 0;
}

bool SetPermissions(const TreeEntry& entry) {
  if (entry.SetStandardMode()) return true;
  VPLOG(2) << "Couldn't set file permissions for: " << entry.CurrentPath();
  return false;
}

}  // namespace

bool CopyDir(const base::FilePath& source, const base::FilePath& destination, bool world_readable) {
  const std::optional<TreeEntry> from = TreeEntry::Open(source);
  const base::ScopedFD to(open(destination.value().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  return from && S_ISDIR(from->mode) && to.is_valid() &&
         CopyDirAt(from->fd.get(), to.get(), source.BaseName().value(), world_readable);
}

bool CopyDirAt(int source, int destination, const std::string& name, bool world_readable,
               int64_t max_size) {
  const base::ScopedBlockingCall blocking_call(FROM_HERE, base::BlockingType::kMayBlock);
  // `syncfs` reports only the errors that have occurred since its descriptor was opened. So the
  // descriptor has to be opened before the copy is made.
  const base::ScopedFD parent(openat(destination, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return CopyDirectory(source, destination, name.c_str(), world_readable ? 0755 : 0700, 0,
                       max_size) &&
         (FlushFileSystem(parent.get()) || FlushCopy(destination, name.c_str()));
}

bool CopyFileOver(const TreeEntry& source, int directory, const char* name, int64_t& bytes_left) {
  if (CopyRegularFile(source, directory, kSpareCopyName, source.mode & 0111 ? 0755 : 0644,
                      bytes_left) &&
      FlushCopy(directory, kSpareCopyName) &&
      renameat(directory, kSpareCopyName, directory, name) == 0) {
    return true;
  }
  const int error = errno;
  base::DeleteRecursivelyAt(directory, kSpareCopyName);
  errno = error;
  return false;
}

bool SetPermissionsRecursive(const base::FilePath& path) {
  const base::ScopedBlockingCall blocking_call(FROM_HERE, base::BlockingType::kMayBlock);
  const std::optional<TreeEntry> entry = TreeEntry::Open(path);
  if (!entry) VPLOG(2) << "Couldn't stat: " << path;
  return entry && IsTrueOfTree(*entry, &SetPermissions);
}

}  // namespace updater
