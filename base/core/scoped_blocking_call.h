#ifndef BASE_CORE_SCOPED_BLOCKING_CALL_H_
#define BASE_CORE_SCOPED_BLOCKING_CALL_H_

#include <stdint.h>

#include "base/core/location.h"
#include "base/core/trace_event.h"

namespace base {

enum class BlockingType : int32_t {
  // The call often returns at once, for example because a file is in memory.
  kMayBlock = 0,
  kWillBlock = 1,
};

// Gets notified when a thread is about to block, so that another thread can take over its work. The
// functions are called on the thread that blocks. A `ScopedBlockingCall` inside another one doesn't
// call `BlockingStarted` and `BlockingEnded` again.
//
// If the outer `ScopedBlockingCall` has the type `kMayBlock` and the inner one has `kWillBlock`,
// the inner one calls `BlockingTypeUpgraded`.
class BlockingObserver {
 public:
  virtual ~BlockingObserver() = default;
  virtual void BlockingStarted(BlockingType type) = 0;
  virtual void BlockingTypeUpgraded() = 0;
  virtual void BlockingEnded() = 0;
};

// Sets the observer of the calling thread, or removes it if `observer` is null. The observer must
// live longer than every `ScopedBlockingCall` that the thread creates from now on.
void SetBlockingObserverForCurrentThread(BlockingObserver* observer);

// The common base class of `ScopedBlockingCall` and `ScopedBlockingCallWithBaseSyncPrimitives`.
class BlockingCallScope {
 public:
  BlockingCallScope(const BlockingCallScope&) = delete;
  BlockingCallScope& operator=(const BlockingCallScope&) = delete;

 protected:
  BlockingCallScope(const char* name, const Location& from_here, BlockingType type);
  // Leaves errno unchanged.
  ~BlockingCallScope();

 private:
  BlockingObserver* const observer_;
  BlockingCallScope* const enclosing_;
  const bool will_block_;
  const ScopedTraceSlice trace_slice_;
};

// Marks a scope that is about to block on files, processes or other slow things. The thread pool
// can then run other tasks on another thread.
class [[nodiscard]] ScopedBlockingCall : public BlockingCallScope {
 public:
  ScopedBlockingCall(const Location& from_here, BlockingType type)
      : BlockingCallScope("ScopedBlockingCall", from_here, type) {}
};

// Marks a scope that waits for another thread: for a lock that is held for a long time, for an
// event, or for the end of the thread. The thread pool can then run other tasks on another thread.
class [[nodiscard]] ScopedBlockingCallWithBaseSyncPrimitives : public BlockingCallScope {
 public:
  ScopedBlockingCallWithBaseSyncPrimitives(const Location& from_here, BlockingType type)
      : BlockingCallScope("ScopedBlockingCallWithBaseSyncPrimitives", from_here, type) {}
};

}  // namespace base

#endif  // BASE_CORE_SCOPED_BLOCKING_CALL_H_
