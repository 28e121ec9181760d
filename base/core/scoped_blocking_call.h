#ifndef BASE_CORE_SCOPED_BLOCKING_CALL_H_
#define BASE_CORE_SCOPED_BLOCKING_CALL_H_

#include <stdint.h>

#include "base/core/location.h"
#include "base/core/trace_event.h"

namespace base {

enum class BlockingType : int32_t {
  // Often returns at once, as with files that are in memory.
  kMayBlock = 0,
  kWillBlock = 1,
};

// Learns on the blocked thread itself that it blocks, so that another one can take its place.
// Nested scopes count as one. Between `BlockingStarted` and `BlockingEnded`, `BlockingTypeUpgraded`
// tells each time that a thread which only may block is going to.
class BlockingObserver {
 public:
  virtual ~BlockingObserver() = default;
  virtual void BlockingStarted(BlockingType type) = 0;
  virtual void BlockingTypeUpgraded() = 0;
  virtual void BlockingEnded() = 0;
};

// The observer, or null for none, lives longer than the scopes that this thread opens from now on.
void SetBlockingObserverForCurrentThread(BlockingObserver* observer);

// What the two scopes below have in common.
class BlockingCallScope {
 public:
  BlockingCallScope(const BlockingCallScope&) = delete;
  BlockingCallScope& operator=(const BlockingCallScope&) = delete;

 protected:
  BlockingCallScope(const char* name, const Location& from_here, BlockingType type);
  // errno survives.
  ~BlockingCallScope();

 private:
  BlockingObserver* const observer_;
  BlockingCallScope* const enclosing_;
  const bool will_block_;
  const ScopedTraceSlice trace_slice_;
};

// Stands around code that is about to block on files, processes or other slow things, so that
// the thread pool can run other work meanwhile.
class [[nodiscard]] ScopedBlockingCall : public BlockingCallScope {
 public:
  ScopedBlockingCall(const Location& from_here, BlockingType type)
      : BlockingCallScope("ScopedBlockingCall", from_here, type) {}
};

// The same around waits for other threads: locks held long, events, joins.
class [[nodiscard]] ScopedBlockingCallWithBaseSyncPrimitives : public BlockingCallScope {
 public:
  ScopedBlockingCallWithBaseSyncPrimitives(const Location& from_here, BlockingType type)
      : BlockingCallScope("ScopedBlockingCallWithBaseSyncPrimitives", from_here, type) {}
};

}  // namespace base

#endif  // BASE_CORE_SCOPED_BLOCKING_CALL_H_
