#include "base/threading/sequence_checker.h"

#include "base/threading/thread_local_storage.h"

namespace base {

SequenceCheckerImpl::SequenceCheckerImpl() { BindToCurrentSequence(); }

bool SequenceCheckerImpl::CalledOnValidSequence() const {
  const AutoLock hold(lock_);
  if (thread_ == 0) BindToCurrentSequence();
  if (token_ == SequenceToken::GetForCurrentThread()) return true;
  if (!ThreadLocalStorage::HasBeenDestroyed() || thread_ != PlatformThreadIdentity::CurrentId())
    return false;
  // The thread is ending and runs no more tasks, so it has no sequence any more. From now on, this
  // object is bound to the thread alone.
  token_ = SequenceToken();
  return true;
}

void SequenceCheckerImpl::DetachFromSequence() {
  const AutoLock hold(lock_);
  token_ = SequenceToken();
  thread_ = 0;
}

void SequenceCheckerImpl::BindToCurrentSequence() const {
  token_ = SequenceToken::GetForCurrentThread();
  thread_ = PlatformThreadIdentity::CurrentId();
}

}  // namespace base
