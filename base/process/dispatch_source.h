#ifndef BASE_PROCESS_DISPATCH_SOURCE_H_
#define BASE_PROCESS_DISPATCH_SOURCE_H_

#include <string>

#include "base/core/scoped_fd.h"
#include "base/functional/callback.h"
#include "base/threading/platform_thread.h"

namespace base {

// Calls a handler on a thread of its own, again and again as long as a file descriptor is readable.
// So the handler must read what is there.
//
// `fd` can be the descriptor of a named port, which is readable while clients are waiting for a
// connection. The handler then accepts the connections. Ports without a name aren't suitable,
// because they stay readable for ever once all their senders are gone.
class DispatchSourceMach : private PlatformThread::Delegate {
 public:
  // `label` is the name of the thread. `fd` must stay open as long as the object lives.
  DispatchSourceMach(std::string label, int fd, RepeatingClosure handler);
  DispatchSourceMach(const DispatchSourceMach&) = delete;
  DispatchSourceMach& operator=(const DispatchSourceMach&) = delete;
  // Waits until the handler has returned, if it is running. Afterwards the handler isn't called any
  // more. The handler itself must not destroy the object, which would be a deadlock.
  ~DispatchSourceMach() override;

  // Starts the thread. The handler isn't called before that.
  void Resume();

 private:
  void ThreadMain() override;

  const std::string label_;
  const int fd_;
  const RepeatingClosure handler_;
  const ScopedFD stop_;
  PlatformThreadHandle thread_;
};

}  // namespace base

#endif  // BASE_PROCESS_DISPATCH_SOURCE_H_
