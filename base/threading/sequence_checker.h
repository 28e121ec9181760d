#ifndef BASE_THREADING_SEQUENCE_CHECKER_H_
#define BASE_THREADING_SEQUENCE_CHECKER_H_

#include "base/core/lock.h"
#include "base/core/platform_thread_id.h"
#include "base/threading/sequence_token.h"

namespace base {

// Checks that an object is only used on the sequence that has made it:
//
//   CHECK(sequence_checker_.CalledOnValidSequence());
class SequenceCheckerImpl {
 public:
  SequenceCheckerImpl();
  SequenceCheckerImpl(const SequenceCheckerImpl&) = delete;
  SequenceCheckerImpl& operator=(const SequenceCheckerImpl&) = delete;

  // Returns whether the object may be used on the current sequence. When a thread is ending and
  // destroys its `ThreadLocalStorage` values, this function returns true for all objects that were
  // made on this thread.
  bool CalledOnValidSequence() const;

  // Allows the object to be used on another sequence. The next sequence that calls
  // `CalledOnValidSequence` becomes the valid one.
  void DetachFromSequence();

 private:
  void BindToCurrentSequence() const;

  mutable Lock lock_;
  mutable SequenceToken token_;
  // The thread that has called `BindToCurrentSequence`. 0 after `DetachFromSequence`.
  mutable PlatformThreadId thread_ = 0;
};

}  // namespace base

#endif  // BASE_THREADING_SEQUENCE_CHECKER_H_
