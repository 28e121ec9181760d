#ifndef BASE_THREADING_ASSOCIATED_THREAD_ID_H_
#define BASE_THREADING_ASSOCIATED_THREAD_ID_H_

#include <stdint.h>

#include <atomic>

#include "base/memory/ref_counted.h"
#include "base/threading/sequence_token.h"

namespace base {

// The thread to which a sequence manager and its queues are bound. While this thread is idle,
// another thread may run a task of the sequence in its place, but only one thread at a time.
// Thread-safe.
class AssociatedThreadId : public RefCountedThreadSafe<AssociatedThreadId> {
 public:
  AssociatedThreadId() = default;

  // Binds this object to the current thread. Ends the process if the object is already bound to
  // another thread.
  void BindToCurrentThread();

  bool IsBound() const { return thread_.load(std::memory_order_acquire) != 0; }

  // Returns whether the current thread is the bound one. Ends the process if the bound thread calls
  // this function while another thread is running a task in its place.
  bool IsBoundToCurrentThread() const;

  // The sequence of the bound thread. The token is invalid while no thread is bound.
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

  // The number of the bound thread, and the number of the thread that is running a task in its
  // place. 0 means that there is no such thread. Unlike the kernel's thread ids, these numbers are
  // never reused.
  std::atomic<uint64_t> thread_ = 0;
  std::atomic<uint64_t> borrowing_thread_ = 0;
  std::atomic<SequenceToken> token_ = SequenceToken();
};

}  // namespace base

#endif  // BASE_THREADING_ASSOCIATED_THREAD_ID_H_
