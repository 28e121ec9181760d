#ifndef BASE_THREADING_SEQUENCE_CHECKER_H_
#define BASE_THREADING_SEQUENCE_CHECKER_H_

#include "base/core/lock.h"
#include "base/core/platform_thread_id.h"
#include "base/threading/sequence_token.h"

namespace base {

// Checks that an object is used only on the sequence that has made it:
//
//   CHECK(sequence_checker_.CalledOnValidSequence());
class SequenceCheckerImpl {
 public:
  SequenceCheckerImpl();
  SequenceCheckerImpl(const SequenceCheckerImpl&) = delete;
  SequenceCheckerImpl& operator=(const SequenceCheckerImpl&) = delete;

  // Returns whether the current sequence is the right one. While a thread ends and destroys its
  // `ThreadLocalStorage` values, also returns true for each object that was made on this thread.
  bool CalledOnValidSequence() const;

  // Lets the object move to another sequence: the next one that calls `CalledOnValidSequence`.
  void DetachFromSequence();

 private:
  void BindToCurrentSequence() const;

  mutable Lock lock_;
  mutable SequenceToken token_;
  // 0 after `DetachFromSequence`.
  mutable PlatformThreadId thread_ = 0;
};

}  // namespace base

#endif  // BASE_THREADING_SEQUENCE_CHECKER_H_
