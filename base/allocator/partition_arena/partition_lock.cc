#include "base/allocator/partition_arena/partition_lock.h"

#include <errno.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>

namespace partition_arena {
namespace {

constexpr int kMaxSpins = 64;
constexpr int kMaxBackoff = 16;

enum class FutexOperation { kWaitPrivate = 128, kWakePrivate = 129 };

void Futex(void* word, FutexOperation operation, uint32_t value) {
  const int saved_errno = errno;
  syscall(SYS_futex, word, static_cast<int>(operation), value, nullptr);
  errno = saved_errno;
}

void Pause() {
#if defined(__x86_64__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

}  // namespace

void PartitionLock::AcquireContended() {
  for (int spins = 0, backoff = 1; spins < kMaxSpins;
       spins += backoff, backoff = std::min(2 * backoff, kMaxBackoff)) {
    for (int i = 0; i < backoff; ++i) Pause();
    if (word_.load(std::memory_order_relaxed) == kFree && Try()) return;
  }
  while (word_.exchange(kHeldWithSleepers, std::memory_order_acquire) != kFree)
    Futex(&word_, FutexOperation::kWaitPrivate, kHeldWithSleepers);
}

void PartitionLock::WakeSleeper() { Futex(&word_, FutexOperation::kWakePrivate, 1); }

}  // namespace partition_arena
