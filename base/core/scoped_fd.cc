#include "base/core/scoped_fd.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include "base/core/check.h"

namespace base {

void ScopedFD::reset(int fd) {
  CHECK(fd < 0 || fd != fd_);
  const int old = std::exchange(fd_, fd);
  if (old < 0) return;
  const int saved_errno = errno;
  // If `close` fails with EINTR, the descriptor is closed all the same. So `close` is never
  // repeated.
  CHECK(close(old) == 0 || errno != EBADF);
  errno = saved_errno;
}

Pipe::Pipe() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return;
  read_end.reset(ends[0]);
  write_end.reset(ends[1]);
}

bool WriteAll(int fd, std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const ssize_t written = TEMP_FAILURE_RETRY(write(fd, bytes.data(), bytes.size()));
    if (written <= 0) return false;
    bytes = bytes.subspan(static_cast<size_t>(written));
  }
  return true;
}

}  // namespace base
