#include <errno.h>
#include <sys/file.h>
#include <time.h>

#include "base/files/file_util.h"

namespace base {
namespace {

// Locks the file, so that only one process at a time renames it. Gives up after a second: every
// user who can read the file can lock it too, and must not be able to block this program for ever.
// The caller then goes on without the lock, and two processes may rename the file at the same time.
void LockForAtMostASecond(const File& file) {
  constexpr timespec kMoment = {.tv_nsec = 1'000'000};
  for (int attempt = 0; attempt < 1000; ++attempt) {
    if (flock(file.GetPlatformFile(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return;
    nanosleep(&kMoment, nullptr);
  }
}

bool HasName(const File& file, const FilePath& path) {
  struct stat opened, named;
  return File::Fstat(file.GetPlatformFile(), &opened) == 0 && File::Stat(path, &named) == 0 &&
         opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

}  // namespace

bool RotateFile(const FilePath& path, int64_t max_size) {
  const File file(path, File::FLAG_OPEN | File::FLAG_READ);
  if (!file.IsValid()) return file.error_details() == File::FILE_ERROR_NOT_FOUND;
  if (file.GetLength() <= max_size) return true;
  LockForAtMostASecond(file);
  // Another process may have renamed or emptied the file in the meantime.
  if (!HasName(file, path) || file.GetLength() <= max_size) return true;
  return ReplaceFile(path, path.AddExtension(".old"), nullptr);
}

}  // namespace base
