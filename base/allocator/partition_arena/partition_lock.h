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
  // Every allocation and every free ends here, and an atomic exchange would be a quarter of their
  // time. The price: the processor may look for sleepers before others see the lock free, and miss
  // one that lies down in that instant. The next release wakes it, or else its own alarm.
  void Release() {
    is_held_.store(false, std::memory_order_release);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    if (has_sleepers_.load(std::memory_order_relaxed)) [[unlikely]]
      WakeSleeper();
  }
  // For the child of a fork, in which nobody is there to be woken.
  void ResetAfterFork() {
    is_held_.store(false, std::memory_order_relaxed);
    has_sleepers_.store(false, std::memory_order_relaxed);
  }

 private:
  bool Try() { return !is_held_.exchange(true, std::memory_order_acquire); }
  void AcquireContended();
  void WakeSleeper();

  std::atomic<uint32_t> is_held_ = false;
  // The word that they sleep on. Cleared when one is woken, which sets it again for the others.
  std::atomic<uint32_t> has_sleepers_ = false;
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
