#include "base/core/scoped_fd.h"

#include <errno.h>
#include <unistd.h>

#include "base/core/check.h"

namespace base {

void ScopedFD::reset(int fd) {
  CHECK(fd < 0 || fd != fd_);
  const int old = std::exchange(fd_, fd);
  if (old < 0) return;
  const int saved_errno = errno;
  // After EINTR the descriptor is closed already, so closing is never repeated.
  CHECK(close(old) == 0 || errno != EBADF);
  errno = saved_errno;
}

}  // namespace base
