#ifndef BASE_THREADING_SEQUENCE_CHECKER_H_
#define BASE_THREADING_SEQUENCE_CHECKER_H_

#include "base/core/lock.h"
#include "base/core/platform_thread_id.h"
#include "base/threading/sequence_token.h"

namespace base {

// Tells whether an object is used on the sequence it belongs to, which is the one that made it:
//
//   CHECK(sequence_checker_.CalledOnValidSequence());
class SequenceCheckerImpl {
 public:
  SequenceCheckerImpl();
  SequenceCheckerImpl(const SequenceCheckerImpl&) = delete;
  SequenceCheckerImpl& operator=(const SequenceCheckerImpl&) = delete;

  // Also true for what is destroyed at the end of the thread that it belongs to.
  bool CalledOnValidSequence() const;

  // The next sequence that asks becomes the valid one.
  void DetachFromSequence();

 private:
  void BindToCurrentSequence() const;

  mutable Lock lock_;
  mutable SequenceToken token_;
  // 0 when detached.
  mutable PlatformThreadId thread_ = 0;
};

}  // namespace base

#endif  // BASE_THREADING_SEQUENCE_CHECKER_H_
