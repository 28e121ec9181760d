#include "ipc_core/memory/block_allocator.h"

#include <string.h>

#include "base/core/check.h"

namespace ipc_core {
namespace {

// The list of free blocks. The first 32 bits of block 0 and of every free block are a header:
//
//   upper 16 bits  The distance to the next free block, minus 1. So in a region of zeros, each
//                  block is already linked to the next. The last free block is linked to block 0.
//   lower 16 bits  In block 0: the number of changes of the list. Because of this number, a
//                  compare-and-swap fails if the list has changed in the meantime, even if the
//                  same block is at its front again. Unused in other blocks.

int NextFreeBlock(int index, uint32_t header) {
  return index + 1 + static_cast<int16_t>(header >> 16);
}

uint32_t LinkBetween(int index, int next) { return static_cast<uint32_t>(next - index - 1) << 16; }

uint32_t NewFront(uint32_t old_front, int first_free) {
  return LinkBetween(0, first_free) | ((old_front + 1) & 0xffff);
}

// How many times `Allocate` and `Free` try to change the list before they fail. Correct processes
// never need nearly as many attempts, but a malicious process could make every attempt fail.
constexpr int kMaxAttempts = 4096;

}  // namespace

BlockAllocator::BlockAllocator(std::span<uint8_t> region, uint32_t block_size)
    : region_(region), block_size_(block_size) {
  const size_t num_blocks = region.size() / block_size;
  CHECK(num_blocks >= 2 && num_blocks <= kMaxBlocks);
  num_blocks_ = static_cast<int>(num_blocks);
}

void BlockAllocator::InitializeRegion() const {
  memset(region_.data(), 0, region_.size());
  const int last = num_blocks_ - 1;
  HeaderOf(last).store(LinkBetween(last, 0), std::memory_order_relaxed);
}

uint8_t* BlockAllocator::Allocate() const {
  uint32_t front = HeaderOf(0).load(std::memory_order_acquire);
  for (int attempt = 0; attempt < kMaxAttempts; ++attempt) {
    const int index = NextFreeBlock(0, front);
    if (index <= 0 || index >= num_blocks_) return nullptr;

    const int next = NextFreeBlock(index, HeaderOf(index).load(std::memory_order_acquire));
    if (next < 0 || next >= num_blocks_) {
      // Either the list is damaged, or another thread has just allocated the block and overwritten
      // its header. In the second case, the front of the list has changed.
      const uint32_t current = HeaderOf(0).load(std::memory_order_acquire);
      if (current == front) return nullptr;
      front = current;
    } else if (HeaderOf(0).compare_exchange_strong(front, NewFront(front, next),
                                                   std::memory_order_acq_rel)) {
      return &region_[static_cast<size_t>(index) * block_size_];
    }
  }
  return nullptr;
}

bool BlockAllocator::Free(const uint8_t* block) const {
  // For an address before the region, the subtraction wraps around and gives a very large index.
  const uint64_t wide_index =
      (reinterpret_cast<uintptr_t>(block) - reinterpret_cast<uintptr_t>(region_.data())) /
      block_size_;
  if (wide_index == 0 || wide_index >= static_cast<uint64_t>(num_blocks_)) return false;
  const int index = static_cast<int>(wide_index);

  uint32_t front = HeaderOf(0).load(std::memory_order_acquire);
  for (int attempt = 0; attempt < kMaxAttempts; ++attempt) {
    const int next = NextFreeBlock(0, front);
    if (next < 0 || next >= num_blocks_) return false;
    HeaderOf(index).store(LinkBetween(index, next), std::memory_order_release);
    if (HeaderOf(0).compare_exchange_strong(front, NewFront(front, index),
                                            std::memory_order_acq_rel)) {
      return true;
    }
  }
  return false;
}

std::atomic_ref<uint32_t> BlockAllocator::HeaderOf(int index) const {
  return std::atomic_ref(
      *reinterpret_cast<uint32_t*>(&region_[static_cast<size_t>(index) * block_size_]));
}

}  // namespace ipc_core
