#ifndef IPC_CORE_MEMORY_BLOCK_ALLOCATOR_H_
#define IPC_CORE_MEMORY_BLOCK_ALLOCATOR_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <span>

namespace ipc_core {

// Hands out the blocks of a region that two processes share. The list of free blocks lies in the
// region itself and changes by single compare-and-swaps, so any thread of either process may
// allocate and free at any time, and none waits for another.
//
// The other process may write anything there. Calls may then fail or give a block twice, but they
// end, and they never leave the region.
class BlockAllocator {
 public:
  static constexpr size_t kMaxBlocks = 32767;

  // `region` is aligned to 8 and holds 2 to `kMaxBlocks` blocks, of which the first is the list's.
  BlockAllocator(std::span<uint8_t> region, uint32_t block_size);

  std::span<uint8_t> region() const { return region_; }
  uint32_t block_size() const { return block_size_; }
  // The bytes that can be handed out.
  size_t capacity() const { return static_cast<size_t>(num_blocks_ - 1) * block_size_; }

  // Makes all blocks free. One process does this, before the other sees the region.
  void InitializeRegion() const;

  // Null if none is free. The block holds whatever was there.
  uint8_t* Allocate() const;

  // False for an address outside the blocks, or if the list is damaged.
  bool Free(const uint8_t* block) const;

 private:
  std::atomic_ref<uint32_t> HeaderOf(int index) const;

  std::span<uint8_t> region_;
  uint32_t block_size_;
  int num_blocks_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_MEMORY_BLOCK_ALLOCATOR_H_
