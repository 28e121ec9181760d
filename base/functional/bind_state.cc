/*
 * Destroys a callback's state with its last reference, and answers whether a callback is
 * cancelled.
 */
#include "base/functional/bind_state.h"

namespace base {

void BindStateBase::Release() const {
  if (RefCountedThreadSafeBase::Release()) destroy_(const_cast<BindStateBase*>(this));
}

bool BindStateBase::NeverCancelled(const BindStateBase* state, CancellationQuery query) {
  // True for `kMaybeValid`, false for `kIsCancelled`.
  return query == CancellationQuery::kMaybeValid;
}

bool BindStateHolder::Query(CancellationQuery query) const {
  CHECK(bind_state_);
  return bind_state_->Query(query);
}

}  // namespace base
