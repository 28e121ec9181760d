/*
 * Polls the caller's descriptor and a private eventfd on one thread, so that destruction can wake
 * the thread although it waits without a time limit.
 */
#include "base/process/dispatch_source.h"

#include <sys/eventfd.h>

#include "base/diagnostics/check_error.h"
#include "base/synchronization/wait_until_readable.h"

namespace base {

DispatchSourceMach::DispatchSourceMach(std::string label, int fd, RepeatingClosure handler)
    : label_(std::move(label)),
      fd_(fd),
      handler_(std::move(handler)),
      stop_(eventfd(0, EFD_CLOEXEC)) {
  PCHECK(stop_.is_valid());
}

DispatchSourceMach::~DispatchSourceMach() {
  if (thread_.is_null()) return;
  PCHECK(eventfd_write(stop_.get(), 1) == 0);
  PlatformThread::Join(thread_);
}

void DispatchSourceMach::Resume() {
  if (thread_.is_null())
    PCHECK(PlatformThread::CreateWithType(0, this, &thread_, ThreadType::kDefault));
}

void DispatchSourceMach::ThreadMain() {
  PlatformThread::SetName(label_);
  while (true) {
    pollfd fds[] = {{stop_.get(), POLLIN, 0}, {fd_, POLLIN, 0}};
    WaitUntilReadable(fds, TimeDelta::Max());
    // Checked first, so that after a stop request the handler isn't run again, even if `fd_` is
    // readable too.
    if (fds[0].revents) return;
    handler_.Run();
  }
}

}  // namespace base
