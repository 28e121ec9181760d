#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <iomanip>
#include <string>
#include <utility>
#include <vector>

#include "base/core/scoped_blocking_call.h"
#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"

namespace base {
namespace {

// Deeper trees aren't deleted. A path can't have more components than this. But another user can
// create a deeper tree level by level, and each level needs a file descriptor and memory of this
// process.
constexpr size_t kMaxDepth = PATH_MAX / 2;

// Logs that `action` has failed. Returns true if there is nothing with this name any more: then
// nothing is left to delete.
bool IsGoneAfterFailingTo(const char* action, const char* name) {
  VPLOG(1) << "Cannot " << action << " " << std::quoted(name);
  return errno == ENOENT;
}

// Asks the kernel whether `directory` is a mount point. It isn't enough to compare its device
// number with that of its parent, because both are the same if the directory is a bind mount of the
// same file system.
bool IsMountPoint(int directory) {
  struct statx info;
  return statx(directory, "", AT_EMPTY_PATH, 0, &info) == 0 &&
         (info.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
}

// Changes the mode of a directory to 0700. Otherwise only root could delete the content of a
// read-only directory.
void OpenUp(int parent, const char* name) {
  const ScopedFD directory(openat(parent, name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  // Uses "thread-self" and not "self", because this thread may have its own table of file
  // descriptors.
  const std::string path = "/proc/thread-self/fd/" + NumberToString(directory.get());
  if (directory.is_valid() && !IsMountPoint(directory.get())) chmod(path.c_str(), 0700);
}

bool RemoveDirectoryAt(int parent, const char* name) {
  return unlinkat(parent, name, AT_REMOVEDIR) == 0 || IsGoneAfterFailingTo("remove", name);
}

// Deletes a file, or a whole tree if `recursive`.
//
// Each entry is found through the file descriptor of its directory, never by its path. Otherwise
// another user could replace a directory by a symbolic link and so have files elsewhere deleted.
// The opened directories are kept in a list. A function that calls itself for each level could
// overflow the stack, since the owner of the tree decides how deep it is.
class Deletion {
 public:
  Deletion(int parent, bool recursive) : parent_(parent), recursive_(recursive) {}

  bool Run(const char* name) {
    if (!DeleteOrEnter(name)) return false;
    while (!entered_.empty()) {
      const char* const entry = entered_.back().reader.Next();
      if (!(entry ? DeleteOrEnter(entry) : LeaveAndRemove())) return false;
    }
    return true;
  }

 private:
  struct Directory {
    std::string name;
    DirectoryReader reader;
  };

  int current() const { return entered_.empty() ? parent_ : entered_.back().reader.fd(); }

  bool DeleteOrEnter(const char* name) {
    struct stat info;
    if (fstatat(current(), name, &info, AT_SYMLINK_NOFOLLOW) != 0)
      return IsGoneAfterFailingTo("stat", name);
    if (!S_ISDIR(info.st_mode))
      return unlinkat(current(), name, 0) == 0 || IsGoneAfterFailingTo("delete", name);
    if (!recursive_) return RemoveDirectoryAt(current(), name);
    if ((info.st_mode & 0700) != 0700) OpenUp(current(), name);
    return Enter(name);
  }

  bool Enter(const char* name) {
    if (entered_.size() > kMaxDepth) {
      errno = ELOOP;
      return IsGoneAfterFailingTo("enter", name);
    }
    DirectoryReader reader(current(), name, /*follows_link=*/false);
    if (!reader.IsValid()) {
      VPLOG(1) << "Cannot open dir " << std::quoted(name);
      return false;
    }
    if (!entered_.empty() && IsMountPoint(reader.fd())) {
      errno = EXDEV;
      return IsGoneAfterFailingTo("enter", name);
    }
    entered_.push_back({name, std::move(reader)});
    return true;
  }

  // Deletes the innermost open directory, which should be empty now. Must be called right after its
  // reader's `Next` has returned null: errno then tells whether that was because of an error.
  bool LeaveAndRemove() {
    if (errno != 0) {
      VPLOG(1) << "Cannot read dir " << std::quoted(entered_.back().name);
      return false;
    }
    const std::string name = std::move(entered_.back().name);
    entered_.pop_back();
    return RemoveDirectoryAt(current(), name.c_str());
  }

  const int parent_;
  const bool recursive_;
  std::vector<Directory> entered_;
};

bool Delete(const FilePath& path, bool recursive) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  // With a slash at the end, the path of a symbolic link would mean the directory that the link
  // points to.
  return Deletion(AT_FDCWD, recursive).Run(path.StripTrailingSeparators().value().c_str());
}

}  // namespace

bool DeleteFile(const FilePath& path) { return Delete(path, /*recursive=*/false); }

bool DeletePathRecursively(const FilePath& path) { return Delete(path, /*recursive=*/true); }

bool DeleteRecursivelyAt(int parent, const char* name) {
  const ScopedBlockingCall blocking_call(FROM_HERE, BlockingType::kMayBlock);
  return Deletion(parent, /*recursive=*/true).Run(name);
}

}  // namespace base
