#ifndef BASE_THREADING_ASSOCIATED_THREAD_ID_H_
#define BASE_THREADING_ASSOCIATED_THREAD_ID_H_

#include <stdint.h>

#include <atomic>

#include "base/memory/ref_counted.h"
#include "base/threading/sequence_token.h"

namespace base {

// The thread that a sequence manager and its queues belong to. While that thread has nothing to do,
// another one may run a task of the sequence in its place, one at a time. Any thread may ask.
class AssociatedThreadId : public RefCountedThreadSafe<AssociatedThreadId> {
 public:
  AssociatedThreadId() = default;

  // Called once, unless the current thread is the one that is already bound.
  void BindToCurrentThread();

  bool IsBound() const { return thread_.load(std::memory_order_acquire) != 0; }

  // Ends the process if this is the bound thread and another one runs a task in its place.
  bool IsBoundToCurrentThread() const;

  // Invalid until bound.
  SequenceToken sequence_token() const { return token_.load(std::memory_order_acquire); }

  // Around a task that the current thread runs in place of the bound one.
  void StartInSequenceWithCurrentThread();
  void StopInSequenceWithCurrentThread();

  // Ends the process if another thread than this one runs a task in place of the bound one.
  void AssertInSequenceWithCurrentThread() const;

 private:
  friend class RefCountedThreadSafe<AssociatedThreadId>;
  ~AssociatedThreadId() = default;

  // Numbers that no two threads ever have, unlike the system's ids; 0 for none.
  std::atomic<uint64_t> thread_ = 0;
  std::atomic<uint64_t> borrowing_thread_ = 0;
  std::atomic<SequenceToken> token_ = SequenceToken();
};

}  // namespace base

#endif  // BASE_THREADING_ASSOCIATED_THREAD_ID_H_
