#include "base/files/root_owned_file.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>

#include "base/core/scoped_blocking_call.h"
#include "base/files/users_disks.h"

namespace base {
namespace {

bool IsRootsAlone(const ScopedFD& opened, mode_t type) {
  struct stat info;
  return fstat(opened.get(), &info) == 0 && (info.st_mode & S_IFMT) == type && info.st_uid == 0 &&
         (info.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

}  // namespace

File OpenRootOwnedFile(const FilePath& path) {
  const ScopedBlockingCall blocking(FROM_HERE, BlockingType::kMayBlock);
  const ScopedFD directory(open(path.DirName().value().c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!directory.is_valid()) return File(File::GetLastFileError());
  ScopedFD file(openat(directory.get(), path.BaseName().value().c_str(),
                       O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  // ELOOP means that the file is a symbolic link, and ENOTDIR that its directory is one. Both are
  // reported as FILE_ERROR_SECURITY below.
  if (!file.is_valid() && errno != ELOOP && errno != ENOTDIR) return File(File::GetLastFileError());
  if (!IsRootsAlone(directory, S_IFDIR) || !IsRootsAlone(file, S_IFREG) ||
      IsOnUsersDisk(file.get()))
    return File(File::FILE_ERROR_SECURITY);
  return File(std::move(file));
}

}  // namespace base
