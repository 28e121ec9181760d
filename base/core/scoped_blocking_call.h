#ifndef BASE_CORE_SCOPED_BLOCKING_CALL_H_
#define BASE_CORE_SCOPED_BLOCKING_CALL_H_

#include <stdint.h>

#include "base/core/location.h"

namespace base {

enum class BlockingType : int32_t { kMayBlock = 0, kWillBlock = 1 };

// Stands around code that is about to block on files, processes or other slow things, so that
// the thread pool can run other work meanwhile.
class [[nodiscard]] ScopedBlockingCall {
 public:
  ScopedBlockingCall(const Location& from_here, BlockingType type) {}
  ~ScopedBlockingCall() {}
  ScopedBlockingCall(const ScopedBlockingCall&) = delete;
  ScopedBlockingCall& operator=(const ScopedBlockingCall&) = delete;
};

// The same around waits for other threads: locks held long, events, joins.
class [[nodiscard]] ScopedBlockingCallWithBaseSyncPrimitives {
 public:
  ScopedBlockingCallWithBaseSyncPrimitives(const Location& from_here, BlockingType type) {}
  ~ScopedBlockingCallWithBaseSyncPrimitives() {}
  ScopedBlockingCallWithBaseSyncPrimitives(const ScopedBlockingCallWithBaseSyncPrimitives&) =
      delete;
  ScopedBlockingCallWithBaseSyncPrimitives& operator=(
      const ScopedBlockingCallWithBaseSyncPrimitives&) = delete;
};

}  // namespace base

#endif  // BASE_CORE_SCOPED_BLOCKING_CALL_H_
