#ifndef BASE_CORE_PLATFORM_THREAD_ID_H_
#define BASE_CORE_PLATFORM_THREAD_ID_H_

#include <stdint.h>

namespace base {

// The kernel's id of a thread. 0 means no thread.
using PlatformThreadId = uint64_t;

// The part of `PlatformThread` that the lowest layers need. `PlatformThread` derives from this
// class (base/threading/platform_thread.h).
class PlatformThreadIdentity {
 public:
  // Returns the id of the calling thread. Only the first call of each thread asks the kernel. The
  // result is also right in the child of a fork.
  static PlatformThreadId CurrentId();
};

}  // namespace base

#endif  // BASE_CORE_PLATFORM_THREAD_ID_H_
