#ifndef BASE_ALLOCATOR_PARTITION_ARENA_PARTITION_LOCK_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_PARTITION_LOCK_H_

#include <stdint.h>

#include <atomic>

namespace partition_arena {

// The lock of everything in the heap: it spins briefly, then sleeps in the kernel. It is neither
// fair nor re-entrant, needs no construction at run time, and leaves `errno` alone.
class PartitionLock {
 public:
  void Acquire() {
    if (!Try()) [[unlikely]]
      AcquireContended();
  }
  void Release() {
    if (word_.exchange(kFree, std::memory_order_release) == kHeldWithSleepers) [[unlikely]]
      WakeSleeper();
  }
  // For the child of a fork, in which nobody is there to be woken.
  void ResetAfterFork() { word_.store(kFree, std::memory_order_relaxed); }

 private:
  enum State : uint32_t { kFree, kHeld, kHeldWithSleepers };

  bool Try() {
    State expected = kFree;
    return word_.compare_exchange_strong(expected, kHeld, std::memory_order_acquire,
                                         std::memory_order_relaxed);
  }
  void AcquireContended();
  void WakeSleeper();

  std::atomic<State> word_ = kFree;
};

class [[nodiscard]] ScopedLock {
 public:
  explicit ScopedLock(PartitionLock& lock) : lock_(lock) { lock_.Acquire(); }
  ~ScopedLock() { lock_.Release(); }
  ScopedLock(const ScopedLock&) = delete;

 private:
  PartitionLock& lock_;
};

// Lets go of a held lock for a scope.
class [[nodiscard]] ScopedUnlock {
 public:
  explicit ScopedUnlock(PartitionLock& lock) : lock_(lock) { lock_.Release(); }
  ~ScopedUnlock() { lock_.Acquire(); }
  ScopedUnlock(const ScopedUnlock&) = delete;

 private:
  PartitionLock& lock_;
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_PARTITION_LOCK_H_
