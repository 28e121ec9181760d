#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <iomanip>

#include "base/core/scoped_blocking_call.h"
#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/file_util.h"

namespace base {
namespace {

// No path reaches deeper. Whoever owns a tree could otherwise have its deletion overflow the stack.
constexpr int kMaxDepth = PATH_MAX / 2;

// Says what went wrong. What is gone already needs no deletion.
bool IsGoneAfterFailingTo(const char* action, const char* name) {
  VPLOG(1) << "Cannot " << action << " " << std::quoted(name);
  return errno == ENOENT;
}

// The device's number wouldn't tell where a directory of the same file system is mounted.
bool IsMountPoint(int directory) {
  struct statx info;
  return statx(directory, "", AT_EMPTY_PATH, 0, &info) == 0 &&
         (info.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
}

bool DeleteAt(int parent, const char* name, bool recursive, int depth = 0);

// Entries are found by the directory that was opened and never by paths, so that nobody can lead
// the deletion elsewhere by exchanging a directory for a link.
bool EmptyDirectoryAt(int parent, const char* name, int depth) {
  if (depth > kMaxDepth) {
    errno = ELOOP;
    return IsGoneAfterFailingTo("enter", name);
  }
  DirectoryReader directory(parent, name, /*follows_link=*/false);
  if (!directory.IsValid()) {
    VPLOG(1) << "Cannot open dir " << std::quoted(name);
    return false;
  }
  if (depth > 0 && IsMountPoint(directory.fd())) {
    errno = EXDEV;
    return IsGoneAfterFailingTo("enter", name);
  }
  while (const char* entry = directory.Next()) {
    if (!DeleteAt(directory.fd(), entry, /*recursive=*/true, depth + 1)) return false;
  }
  if (errno != 0) VPLOG(1) << "Cannot read dir " << std::quoted(name);
  return errno == 0;
}

bool DeleteAt(int parent, const char* name, bool recursive, int depth) {
  struct stat info;
  if (fstatat(parent, name, &info, AT_SYMLINK_NOFOLLOW) != 0)
    return IsGoneAfterFailingTo("stat", name);
  if (!S_ISDIR(info.st_mode))
    return unlinkat(parent, name, 0) == 0 || IsGoneAfterFailingTo("delete", name);
  if (recursive && !EmptyDirectoryAt(parent, name, depth)) return false;
  return unlinkat(parent, name, AT_REMOVEDIR) == 0 || IsGoneAfterFailingTo("remove", name);
}

bool Delete(const FilePath& path, bool recursive) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  // "link/" would mean the directory that the link points to.
  return DeleteAt(AT_FDCWD, path.StripTrailingSeparators().value().c_str(), recursive);
}

}  // namespace

bool DeleteFile(const FilePath& path) { return Delete(path, /*recursive=*/false); }

bool DeletePathRecursively(const FilePath& path) { return Delete(path, /*recursive=*/true); }

bool DeleteRecursivelyAt(int parent, const char* name) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return DeleteAt(parent, name, /*recursive=*/true);
}

}  // namespace base
