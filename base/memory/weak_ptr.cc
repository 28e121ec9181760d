/*
 * Replaces the shared flag on invalidation: old references keep the invalidated flag, while later
 * ones get a valid one.
 */
#include "base/memory/weak_ptr.h"

namespace base {

WeakReferenceOwner::WeakReferenceOwner() : flag_(MakeRefCounted<WeakReference::Flag>()) {}

WeakReferenceOwner::~WeakReferenceOwner() { flag_->Invalidate(); }

void WeakReferenceOwner::Invalidate() {
  flag_->Invalidate();
  flag_ = MakeRefCounted<WeakReference::Flag>();
}

CheckedObserver::~CheckedObserver() = default;

}  // namespace base
