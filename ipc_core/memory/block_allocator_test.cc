/*
 * Checks the free list that `BlockAllocator` keeps inside its region: the exact header bits, the
 * largest number of blocks, wrong addresses, random garbage, and several threads at once. A plain
 * vector takes the place of the shared memory. `AllocateAll` empties an allocator, and its count
 * shows whether a block was lost on the way.
 */
#include "ipc_core/memory/block_allocator.h"

#include <gtest/gtest.h>
#include <string.h>

#include <algorithm>
#include <random>
#include <set>
#include <thread>
#include <vector>

namespace ipc_core {
namespace {

// Leaves the blocks allocated. It stops at the first duplicate, since a list with a loop would
// never run out.
std::set<uint8_t*> AllocateAll(const BlockAllocator& allocator) {
  std::set<uint8_t*> blocks;
  while (uint8_t* block = allocator.Allocate()) {
    if (!blocks.insert(block).second) {
      ADD_FAILURE() << "A block was handed out twice.";
      break;
    }
  }
  return blocks;
}

TEST(BlockAllocatorTest, KeepsItsListWhereTheOtherProcessExpectsIt) {
  std::vector<uint8_t> region(4 * 64, 0xee);
  const auto header_of = [&](size_t index) {
    uint32_t header;
    memcpy(&header, &region[index * 64], sizeof(header));
    return header;
  };
  const BlockAllocator allocator(region, 64);
  allocator.InitializeRegion();
  EXPECT_EQ(header_of(0), 0u);
  EXPECT_EQ(header_of(3), 0xfffc0000);

  for (const size_t index : {1, 2, 3}) EXPECT_EQ(allocator.Allocate(), &region[index * 64]);
  EXPECT_EQ(allocator.Allocate(), nullptr);
  // The list is empty, so the link is 0 - 0 - 1 = -1, or 0xffff. The failed `Allocate` doesn't
  // count as a change.
  EXPECT_EQ(header_of(0), 0xffff0003);

  EXPECT_TRUE(allocator.Free(&region[2 * 64]));
  EXPECT_EQ(header_of(0), 0x00010004u);
  EXPECT_EQ(header_of(2), 0xfffd0000);
  EXPECT_EQ(allocator.Allocate(), &region[2 * 64]);
}

TEST(BlockAllocatorTest, UsesEveryBlockOfTheLargestRegionAgainAndAgain) {
  std::vector<uint8_t> region(BlockAllocator::kMaxBlocks * 8);
  const BlockAllocator allocator(region, 8);
  allocator.InitializeRegion();
  // A round changes the list 2 * 32766 = 65532 times, so the 16-bit number of changes wraps around
  // in the second round.
  for (int round = 0; round < 3; ++round) {
    const std::set<uint8_t*> blocks = AllocateAll(allocator);
    ASSERT_EQ(blocks.size(), BlockAllocator::kMaxBlocks - 1);
    for (uint8_t* block : blocks) ASSERT_TRUE(allocator.Free(block));
  }
}

TEST(BlockAllocatorTest, RefusesAddressesThatAreNoBlocks) {
  // If the allocator stored the index in 16 bits, it would take block 65537 for block 1.
  std::vector<uint8_t> memory(65540 * 8);
  const BlockAllocator allocator({&memory[8], 4 * 8}, 8);
  allocator.InitializeRegion();
  for (const int index : {-1, 0, 4, 65537}) {
    EXPECT_FALSE(allocator.Free(&memory[8 + index * 8])) << index;
  }
}

TEST(BlockAllocatorTest, StaysInsideARegionOfGarbage) {
  std::mt19937 random(1);
  std::vector<uint8_t> region(16 * 8);
  const BlockAllocator allocator(region, 8);
  size_t num_allocated = 0;
  for (int round = 0; round < 5000; ++round) {
    for (size_t offset = 0; offset < region.size(); offset += 8) {
      // Most links are from -20 to 19, so they lead to one of the 16 blocks or just outside the
      // region.
      const uint32_t link = random() % 8 == 0 ? random() : random() % 40 - 20;
      const uint32_t header = link << 16;
      memcpy(&region[offset], &header, sizeof(header));
    }
    if (uint8_t* block = allocator.Allocate()) {
      ++num_allocated;
      ASSERT_TRUE(block >= &region[8] && block <= &region[15 * 8]);
    }
    allocator.Free(&region[random() % region.size()]);
  }
  // Otherwise, an allocator that refused every list would pass.
  EXPECT_GT(num_allocated, 100u);
}

TEST(BlockAllocatorTest, NeverGivesOneBlockToTwoThreads) {
  std::vector<uint8_t> region(6 * 64);
  const BlockAllocator allocator(region, 64);
  allocator.InitializeRegion();
  std::vector<std::thread> threads;
  for (uint8_t mark = 1; mark <= 4; ++mark) {
    threads.emplace_back([&, mark] {
      for (int i = 0; i < 20000; ++i) {
        uint8_t* const block = allocator.Allocate();
        // Four threads hold at most one block each, and five can be allocated.
        ASSERT_NE(block, nullptr);
        // Byte 8 lies behind the 4-byte header, which the free list overwrites. It is 0 whenever
        // no thread owns the block.
        volatile uint8_t& owner = block[8];
        ASSERT_EQ(+owner, 0);
        owner = mark;
        if (i % 512 == 0) std::this_thread::yield();
        ASSERT_EQ(+owner, mark);
        owner = 0;
        ASSERT_TRUE(allocator.Free(block));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(AllocateAll(allocator).size(), 5u);
}

}  // namespace
}  // namespace ipc_core
