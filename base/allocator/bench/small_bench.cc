// Keeps 4,096 blocks of 16 to 512 bytes, and replaces a random one of them again and again. With
// CACHED=false, one thread does this with `malloc`. With CACHED=true, two threads do it in a
// `Partition` that has thread caches.

#include <stdint.h>
#include <stdlib.h>

#include <thread>

#include "base/allocator/partition_arena/partition.h"
#include "testing/bench.h"

extern "C" void* __libc_malloc(size_t size);
extern "C" void __libc_free(void* pointer);

namespace {

template <typename Allocate, typename Free>
void ReplaceBlocks(Allocate allocate, Free release) {
  void* blocks[4096] = {};
  uint64_t random = 1;
  for (int i = 0; i < 2'000'000; ++i) {
    random = random * 6364136223846793005 + 1442695040888963407;
    void*& block = blocks[random >> 52];
    release(block);
    block = allocate(16 + (random >> 32 & 0xFFFFF) % 497);
    *static_cast<volatile char*>(block) = 1;
  }
  for (void* const block : blocks) release(block);
}

template <typename Allocate, typename Free>
void Run(Allocate allocate, Free release) {
  std::thread second([=] {
    if (CACHED) ReplaceBlocks(allocate, release);
  });
  ReplaceBlocks(allocate, release);
  second.join();
}

}  // namespace

int main() {
  using partition_arena::Partition;
  Partition* const cached = new Partition({.thread_cache = true, .thread_cache_index = 0});
  testing::CompareWith(
      "C library",
      [cached] {
        CACHED ? Run([cached](size_t size) { return cached->Alloc(size); }, Partition::Free)
               : Run(malloc, free);
      },
      [] { Run(__libc_malloc, __libc_free); });
}
