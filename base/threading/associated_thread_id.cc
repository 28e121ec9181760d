#include "base/threading/associated_thread_id.h"

namespace base {

void AssociatedThreadId::BindToCurrentThread() {
  token_.store(SequenceToken::GetForCurrentThread(), std::memory_order_release);
  const PlatformThreadId before =
      thread_.exchange(PlatformThreadIdentity::CurrentId(), std::memory_order_acq_rel);
  CHECK(before == 0 || before == PlatformThreadIdentity::CurrentId());
}

bool AssociatedThreadId::IsBoundToCurrentThread() const {
  if (thread_.load(std::memory_order_acquire) != PlatformThreadIdentity::CurrentId()) return false;
  CHECK(borrowing_thread_.load(std::memory_order_acquire) == 0);
  return true;
}

void AssociatedThreadId::StartInSequenceWithCurrentThread() {
  const PlatformThreadId before =
      borrowing_thread_.exchange(PlatformThreadIdentity::CurrentId(), std::memory_order_acq_rel);
  CHECK(before == 0);
}

void AssociatedThreadId::StopInSequenceWithCurrentThread() {
  const PlatformThreadId before = borrowing_thread_.exchange(0, std::memory_order_acq_rel);
  CHECK(before == PlatformThreadIdentity::CurrentId());
}

void AssociatedThreadId::AssertInSequenceWithCurrentThread() const {
  const PlatformThreadId borrower = borrowing_thread_.load(std::memory_order_acquire);
  CHECK(borrower == 0 || borrower == PlatformThreadIdentity::CurrentId());
}

}  // namespace base
