#ifndef BASE_ALLOCATOR_PARTITION_ARENA_RANDOM_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_RANDOM_H_

#include <stddef.h>
#include <stdint.h>

#include "base/allocator/partition_arena/partition_lock.h"

namespace partition_arena {

// Fills `buffer` with random bytes from the kernel. Ends the process if that fails.
void GetRandomBytes(void* buffer, size_t length);

// A fast random number generator (xorshift128+). The heap uses it for choices that should be hard
// to guess, such as addresses. It isn't safe enough for cryptographic keys.
class PartitionRandom {
 public:
  // Returns a number from a generator that all threads share.
  static uint32_t Next();
  // The lock of the generator behind `Next`. `Partition::LockAllForFork` acquires it.
  static PartitionLock& lock();

  void Seed() { GetRandomBytes(state_, sizeof(state_)); }
  uint32_t Step();

 private:
  uint64_t state_[2] = {};
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_RANDOM_H_
