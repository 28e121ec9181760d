#ifndef BASE_ALLOCATOR_PARTITION_ARENA_POOL_MANAGER_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_POOL_MANAGER_H_

#include <stddef.h>
#include <stdint.h>

#include <bitset>

#include "base/allocator/partition_arena/layout.h"
#include "base/allocator/partition_arena/partition_lock.h"
#include "base/allocator/partition_arena/pool_space.h"

namespace partition_arena {

// Hands out the super pages of the pools. Addresses and lengths are multiples of the super page.
// Any thread may call, also with the lock of a partition held.
class PoolManager {
 public:
  // Which super pages of one range are taken. Touches no memory.
  class Pool {
   public:
    // Once, with at most `kPoolSize` bytes.
    void Init(uintptr_t base, size_t length);

    // Takes exactly this run, if it is free and in the pool.
    bool TryReserveAt(uintptr_t address, size_t length);
    // Takes the lowest free run; 0 if there is none.
    uintptr_t ReserveFirstFit(size_t length);
    void Release(uintptr_t address, size_t length);

    PartitionLock& lock() { return lock_; }

   private:
    void Mark(size_t first, size_t count, bool reserved);

    PartitionLock lock_;
    std::bitset<kSuperPagesPerPool> reserved_;
    // All super pages below it are reserved.
    size_t hint_ = 0;
    size_t total_ = 0;
    uintptr_t base_ = 0;
  };

  static Pool& Get(PoolHandle pool);

  static void Add(PoolHandle pool, uintptr_t base, size_t length) { Get(pool).Init(base, length); }

  // A run at `preferred` if that isn't 0 and is free, else the lowest one, else 0. It reads as zero
  // once it is committed.
  static uintptr_t Reserve(PoolHandle pool, uintptr_t preferred, size_t length);
  // Takes the run back, and gives its memory to the kernel.
  static void Release(PoolHandle pool, uintptr_t address, size_t length);
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_POOL_MANAGER_H_
