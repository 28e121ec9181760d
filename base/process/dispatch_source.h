#ifndef BASE_PROCESS_DISPATCH_SOURCE_H_
#define BASE_PROCESS_DISPATCH_SOURCE_H_

#include <string>

#include "base/core/scoped_fd.h"
#include "base/functional/callback.h"
#include "base/threading/platform_thread.h"

namespace base {

// Calls a handler on a thread of its own, again and again as long as a descriptor is readable. A
// port with a name is readable while clients call it, so the handler takes the calls.
//
// Other ports are readable for ever once no sender is left.
class DispatchSourceMach : private PlatformThread::Delegate {
 public:
  // `label` names the thread. The descriptor stays open longer than this.
  DispatchSourceMach(std::string label, int fd, RepeatingClosure handler);
  DispatchSourceMach(const DispatchSourceMach&) = delete;
  DispatchSourceMach& operator=(const DispatchSourceMach&) = delete;
  // Waits for a running handler, so the handler must not do this. It isn't called afterwards.
  ~DispatchSourceMach() override;

  // The handler isn't called before this.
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
