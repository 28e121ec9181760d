#ifndef BASE_ALLOCATOR_PARTITION_ARENA_POOL_MANAGER_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_POOL_MANAGER_H_

#include <stddef.h>
#include <stdint.h>

#include <bitset>

#include "base/allocator/partition_arena/layout.h"
#include "base/allocator/partition_arena/partition_lock.h"
#include "base/allocator/partition_arena/pool_space.h"

namespace partition_arena {

// Reserves and releases super pages (2 MiB each) in the pools, which are the heap's address ranges.
// Addresses and lengths are multiples of `kSuperPageSize`. Thread-safe; the caller may hold the
// lock of a partition.
class PoolManager {
 public:
  // Records which super pages of an address range are reserved. Doesn't access the range itself.
  class Pool {
   public:
    // Must be called once. `length` is at most `kPoolSize`.
    void Init(uintptr_t base, size_t length);

    // Reserves exactly this range. Returns false if a part of it is reserved already or lies
    // outside the pool.
    bool TryReserveAt(uintptr_t address, size_t length);
    // Reserves the lowest free range of this length. Returns 0 if there is none.
    uintptr_t ReserveFirstFit(size_t length);
    void Release(uintptr_t address, size_t length);

    PartitionLock& lock() { return lock_; }

   private:
    void Mark(size_t first, size_t count, bool reserved);

    PartitionLock lock_;
    std::bitset<kSuperPagesPerPool> reserved_;
    // All super pages with a lower index than this are reserved.
    size_t hint_ = 0;
    size_t total_ = 0;
    uintptr_t base_ = 0;
  };

  static Pool& Get(PoolHandle pool);

  static void Add(PoolHandle pool, uintptr_t base, size_t length) { Get(pool).Init(base, length); }

  // Reserves a range at `preferred`, or the lowest free range if `preferred` is 0 or taken. Returns
  // 0 if no range is free. The range contains only zeros once it is committed.
  static uintptr_t Reserve(PoolHandle pool, uintptr_t preferred, size_t length);
  // Gives the range back to the pool, and its memory to the kernel.
  static void Release(PoolHandle pool, uintptr_t address, size_t length);
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_POOL_MANAGER_H_
