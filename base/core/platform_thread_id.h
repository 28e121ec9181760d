#ifndef BASE_CORE_PLATFORM_THREAD_ID_H_
#define BASE_CORE_PLATFORM_THREAD_ID_H_

#include <stdint.h>

namespace base {

// The kernel's id of a thread; 0 is no thread.
using PlatformThreadId = uint64_t;

// What of `PlatformThread` (base/threading/platform_thread.h, which derives from this) the code
// below it needs.
class PlatformThreadIdentity {
 public:
  // Cheap after a thread's first call, and right in a child after fork.
  static PlatformThreadId CurrentId();
};

}  // namespace base

#endif  // BASE_CORE_PLATFORM_THREAD_ID_H_
