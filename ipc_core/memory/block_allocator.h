#ifndef IPC_CORE_MEMORY_BLOCK_ALLOCATOR_H_
#define IPC_CORE_MEMORY_BLOCK_ALLOCATOR_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <span>

namespace ipc_core {

// Allocates blocks of equal size in a region of memory that two processes share. Any thread of
// either process may allocate and free blocks at any time. No thread ever waits for another: the
// list of free blocks lies in the region itself, and each change of the list is a single
// compare-and-swap.
//
// The other process can write anything into the region. Functions may then fail, and one block may
// be allocated twice. But the functions always return, and never access memory outside the region.
class BlockAllocator {
 public:
  static constexpr size_t kMaxBlocks = 32767;

  // `region` must be aligned to 8 bytes and consist of 2 to `kMaxBlocks` blocks. The first block
  // contains the list of free blocks and is never allocated.
  BlockAllocator(std::span<uint8_t> region, uint32_t block_size);

  std::span<uint8_t> region() const { return region_; }
  uint32_t block_size() const { return block_size_; }
  // Returns the number of bytes in all blocks that can be allocated.
  size_t capacity() const { return static_cast<size_t>(num_blocks_ - 1) * block_size_; }

  // Makes all blocks free. One of the two processes must call this before the other gets the
  // region.
  void InitializeRegion() const;

  // Returns a block, or null if none is free. The block isn't cleared.
  uint8_t* Allocate() const;

  // Frees the block that contains the address `block`. Returns false if the address isn't in a
  // block that can be allocated, or if the list is damaged.
  bool Free(const uint8_t* block) const;

 private:
  std::atomic_ref<uint32_t> HeaderOf(int index) const;

  std::span<uint8_t> region_;
  uint32_t block_size_;
  int num_blocks_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_MEMORY_BLOCK_ALLOCATOR_H_
