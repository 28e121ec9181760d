#include "base/core/platform_thread_id.h"

#include <pthread.h>
#include <unistd.h>

namespace base {
namespace {

constinit thread_local PlatformThreadId t_id = 0;

}  // namespace

PlatformThreadId PlatformThreadIdentity::CurrentId() {
  if (t_id == 0) {
    // The child of a fork inherits `t_id`, but its only thread has another id.
    [[maybe_unused]] static const int registered =
        pthread_atfork(nullptr, nullptr, [] { t_id = 0; });
    t_id = static_cast<PlatformThreadId>(gettid());
  }
  return t_id;
}

}  // namespace base
