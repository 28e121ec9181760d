#ifndef BASE_ALLOCATOR_PARTITION_ARENA_RANDOM_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_RANDOM_H_

#include <stddef.h>
#include <stdint.h>

#include "base/allocator/partition_arena/partition_lock.h"

namespace partition_arena {

// Fills `buffer` with the kernel's entropy, or ends the process.
void GetRandomBytes(void* buffer, size_t length);

// A fast generator (xorshift128+) for addresses and orders that should be hard to guess. Not for
// keys.
class PartitionRandom {
 public:
  // From the generator of the process, on any thread.
  static uint32_t Next();
  // What `Next` takes, for forks.
  static PartitionLock& lock();

  void Seed() { GetRandomBytes(state_, sizeof(state_)); }
  uint32_t Step();

 private:
  uint64_t state_[2] = {};
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_RANDOM_H_
