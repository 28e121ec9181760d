/*
 * Gives each thread a number of its own, and compares such numbers in atomics to tell whether the
 * caller is the bound thread or the one that stands in for it.
 */
#include "base/threading/associated_thread_id.h"

namespace base {
namespace {

uint64_t CurrentThread() {
  constinit static std::atomic<uint64_t> last_number = 0;
  constinit static thread_local uint64_t number = 0;
  // The first number is 1, so 0 stays free to mean "no thread" in the members of the class.
  if (number == 0) number = ++last_number;
  return number;
}

}  // namespace

void AssociatedThreadId::BindToCurrentThread() {
  // Stored before the thread's number, so that a thread for which `IsBound` returns true also sees
  // the token.
  token_.store(SequenceToken::GetForCurrentThread(), std::memory_order_release);
  const uint64_t before = thread_.exchange(CurrentThread(), std::memory_order_acq_rel);
  CHECK(before == 0 || before == CurrentThread());
}

bool AssociatedThreadId::IsBoundToCurrentThread() const {
  if (thread_.load(std::memory_order_acquire) != CurrentThread()) return false;
  CHECK(borrowing_thread_.load(std::memory_order_acquire) == 0);
  return true;
}

void AssociatedThreadId::StartInSequenceWithCurrentThread() {
  const uint64_t before = borrowing_thread_.exchange(CurrentThread(), std::memory_order_acq_rel);
  CHECK(before == 0);
}

void AssociatedThreadId::StopInSequenceWithCurrentThread() {
  const uint64_t before = borrowing_thread_.exchange(0, std::memory_order_acq_rel);
  CHECK(before == CurrentThread());
}

void AssociatedThreadId::AssertInSequenceWithCurrentThread() const {
  const uint64_t borrower = borrowing_thread_.load(std::memory_order_acquire);
  CHECK(borrower == 0 || borrower == CurrentThread());
}

}  // namespace base
