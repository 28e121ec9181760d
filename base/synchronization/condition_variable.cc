/*
 * Passes each operation on to its pthread call and requires it to return 0; `Wait` also declares
 * itself as a call that may block.
 */
#include "base/synchronization/condition_variable.h"

#include "base/core/check.h"
#include "base/core/scoped_blocking_call.h"

namespace base {

void ConditionVariable::Wait(const Location& from_here) {
  const ScopedBlockingCallWithBaseSyncPrimitives blocking(from_here, BlockingType::kMayBlock);
  CHECK(pthread_cond_wait(&condition_, lock_.native()) == 0);
}

void ConditionVariable::Signal() { CHECK(pthread_cond_signal(&condition_) == 0); }

void ConditionVariable::Broadcast() { CHECK(pthread_cond_broadcast(&condition_) == 0); }

}  // namespace base
