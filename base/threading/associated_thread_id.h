#ifndef BASE_THREADING_ASSOCIATED_THREAD_ID_H_
#define BASE_THREADING_ASSOCIATED_THREAD_ID_H_

#include <stdint.h>

#include <atomic>

#include "base/memory/ref_counted.h"
#include "base/threading/sequence_token.h"

namespace base {

// Knows to which thread a sequence manager and its queues are bound. While the bound thread is
// idle, another thread may run a task of the sequence in its place, but only one thread at a time.
// Thread-safe.
class AssociatedThreadId : public RefCountedThreadSafe<AssociatedThreadId> {
 public:
  AssociatedThreadId() = default;

  // Binds this object to the current thread. Ends the process if it is already bound to another
  // one.
  void BindToCurrentThread();

  bool IsBound() const { return thread_.load(std::memory_order_acquire) != 0; }

  // Returns whether the current thread is the bound one. Ends the process if it is, but another
  // thread is running a task in its place.
  bool IsBoundToCurrentThread() const;

  // The sequence of the bound thread. Invalid while no thread is bound.
  SequenceToken sequence_token() const { return token_.load(std::memory_order_acquire); }

  // A thread that runs a task in place of the bound one must call these functions before and after
  // the task.
  void StartInSequenceWithCurrentThread();
  void StopInSequenceWithCurrentThread();

  // Ends the process if a thread other than the current one is running a task in place of the bound
  // thread.
  void AssertInSequenceWithCurrentThread() const;

 private:
  friend class RefCountedThreadSafe<AssociatedThreadId>;
  ~AssociatedThreadId() = default;

  // The number of the bound thread, and that of the thread that runs a task in its place. 0 means
  // none. Unlike the kernel's thread ids, these numbers are never reused.
  std::atomic<uint64_t> thread_ = 0;
  std::atomic<uint64_t> borrowing_thread_ = 0;
  std::atomic<SequenceToken> token_ = SequenceToken();
};

}  // namespace base

#endif  // BASE_THREADING_ASSOCIATED_THREAD_ID_H_
