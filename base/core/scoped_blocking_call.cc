/*
 * Links the open scopes of each thread through `enclosing_`, and tells the observer when the
 * outermost one starts and ends, and when an inner one raises the type.
 */
#include "base/core/scoped_blocking_call.h"

#include <errno.h>

namespace base {
namespace {

constinit thread_local BlockingObserver* t_observer = nullptr;
constinit thread_local BlockingCallScope* t_innermost_scope = nullptr;

}  // namespace

void SetBlockingObserverForCurrentThread(BlockingObserver* observer) { t_observer = observer; }

// `will_block_` is inherited from the enclosing scope, so in a nesting of may, will, may, will
// only the second scope reports an upgrade.
BlockingCallScope::BlockingCallScope(const char* name, const Location& from_here, BlockingType type)
    : observer_(t_observer),
      enclosing_(t_innermost_scope),
      will_block_(type == BlockingType::kWillBlock || (enclosing_ && enclosing_->will_block_)),
      trace_slice_("base", name, "location", from_here) {
  t_innermost_scope = this;
  if (!observer_) return;
  if (!enclosing_) {
    observer_->BlockingStarted(type);
  } else if (will_block_ && !enclosing_->will_block_) {
    observer_->BlockingTypeUpgraded();
  }
}

BlockingCallScope::~BlockingCallScope() {
  // This only works if scopes end in reverse order, on the thread that created them.
  t_innermost_scope = enclosing_;
  if (!observer_ || enclosing_) return;
  const int saved_errno = errno;
  observer_->BlockingEnded();
  errno = saved_errno;
}

}  // namespace base
