/*
 * Wraps a directory stream that owns its file descriptor, and uses errno to tell the end of the
 * directory from an error.
 */
#include "base/files/directory_reader.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <string_view>

#include "base/core/scoped_fd.h"
#include "base/diagnostics/logging.h"

namespace base {

DirectoryReader::DirectoryReader(int parent, const char* name, bool follows_link) {
  const int mode = O_RDONLY | O_DIRECTORY | O_CLOEXEC | (follows_link ? 0 : O_NOFOLLOW);
  ScopedFD fd(TEMP_FAILURE_RETRY(openat(parent, name, mode)));
  if (!fd.is_valid()) return;
  stream_.reset(fdopendir(fd.get()));
  // The stream owns the descriptor only if fdopendir succeeded. Otherwise `fd` still has to close
  // it.
  if (stream_) (void)fd.release();
}

const char* DirectoryReader::Next() {
  while (true) {
    // readdir doesn't touch errno at the end of the directory, so an old value would look like an
    // error.
    errno = 0;
    const dirent* const entry = readdir(stream_.get());
    if (!entry) return nullptr;
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") return entry->d_name;
  }
}

void DirectoryReader::Close::operator()(DIR* stream) const {
  const int saved_errno = errno;
  PLOG_IF(ERROR, closedir(stream) != 0 && errno != EINTR) << "Cannot close dir";
  errno = saved_errno;
}

}  // namespace base
