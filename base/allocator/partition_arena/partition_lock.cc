/*
 * Lets a thread that finds the lock taken spin first and then sleep on a futex, from which a later
 * release wakes it.
 */
#include "base/allocator/partition_arena/partition_lock.h"

#include <errno.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>

namespace partition_arena {
namespace {

constexpr int kMaxSpins = 64;
constexpr int kMaxBackoff = 16;
// A thread that waits for the lock sleeps for at most this time and then tries again, because
// `Release` doesn't always wake it.
constexpr timespec kLongestSleep = {.tv_nsec = 1'000'000};

enum class FutexOperation { kWaitPrivate = 128, kWakePrivate = 129 };

void Futex(void* word, FutexOperation operation, uint32_t value,
           const timespec* timeout = nullptr) {
  const int saved_errno = errno;
  syscall(SYS_futex, word, static_cast<int>(operation), value, timeout);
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
  // Pauses 1, 2, 4, 8 and then four times 16 times, 79 in all, with a try after each round.
  for (int spins = 0, backoff = 1; spins < kMaxSpins;
       spins += backoff, backoff = std::min(2 * backoff, kMaxBackoff)) {
    for (int i = 0; i < backoff; ++i) Pause();
    if (!is_held_.load(std::memory_order_relaxed) && Try()) return;
  }
  while (true) {
    // Must come before the try, so that a later `Release` can see it. If it is cleared before the
    // wait begins, the kernel returns at once.
    has_sleepers_ = true;
    if (Try()) return;
    Futex(&has_sleepers_, FutexOperation::kWaitPrivate, true, &kLongestSleep);
  }
}

void PartitionLock::WakeSleeper() {
  // If several threads get here together, the exchange lets only one make the system call.
  if (has_sleepers_.exchange(false)) Futex(&has_sleepers_, FutexOperation::kWakePrivate, 1);
}

}  // namespace partition_arena
