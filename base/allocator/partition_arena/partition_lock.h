#ifndef BASE_ALLOCATOR_PARTITION_ARENA_PARTITION_LOCK_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_PARTITION_LOCK_H_

#include <stdint.h>

#include <atomic>

namespace partition_arena {

// The lock that the heap uses everywhere. A thread that has to wait spins for a short time and then
// sleeps in the kernel. The lock is neither fair nor re-entrant, needs no constructor at run time,
// and doesn't change `errno`.
class PartitionLock {
 public:
  void Acquire() {
    if (!Try()) [[unlikely]]
      AcquireContended();
  }
  // Releases the lock with a plain store. An atomic exchange would be safer, but every allocation
  // and every free calls this function, and would spend a quarter of its time on the exchange.
  //
  // The price is that `Release` may fail to wake a thread that is just going to sleep, because the
  // processor may read `has_sleepers_` before other threads can see that the lock is free. The next
  // call of `Release` wakes that thread, or it wakes by itself after a millisecond.
  void Release() {
    is_held_.store(false, std::memory_order_release);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    if (has_sleepers_.load(std::memory_order_relaxed)) [[unlikely]]
      WakeSleeper();
  }
  // Releases the lock in the child of a fork, where no other thread exists that could be woken.
  void ResetAfterFork() {
    is_held_.store(false, std::memory_order_relaxed);
    has_sleepers_.store(false, std::memory_order_relaxed);
  }

 private:
  bool Try() { return !is_held_.exchange(true, std::memory_order_acquire); }
  void AcquireContended();
  void WakeSleeper();

  std::atomic<uint32_t> is_held_ = false;
  // Whether threads may be sleeping until the lock is free. They sleep on this variable, which is a
  // futex. `WakeSleeper` clears it and wakes one thread. That thread sets it again, because others
  // may still be sleeping.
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

// Releases a lock for the duration of a scope. The caller must hold the lock.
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
