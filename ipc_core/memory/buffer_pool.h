#ifndef IPC_CORE_MEMORY_BUFFER_POOL_H_
#define IPC_CORE_MEMORY_BUFFER_POOL_H_

#include <stddef.h>

#include <map>
#include <span>
#include <vector>

#include "base/core/lock.h"
#include "base/functional/callback.h"
#include "ipc_core/driver/driver_memory.h"
#include "ipc_core/memory/block_allocator.h"
#include "ipc_core/memory/fragment.h"

namespace ipc_core {

// The shared memory buffers of one node link, and the blocks in them. Buffers are never removed.
// May be used on any thread. The pool never holds its lock while it runs or destroys a callback.
class BufferPool {
 public:
  // Adds a buffer, and runs the callbacks that wait for it, oldest first. Returns false and changes
  // nothing in these cases:
  // - The id is already used.
  // - The buffer is empty, or too large for 32-bit offsets.
  // - The region of an allocator isn't within the buffer.
  // - A block size isn't a power of two, or two allocators have the same block size.
  bool AddBlockBuffer(BufferId id, DriverMemoryMapping mapping,
                      std::span<const BlockAllocator> allocators);

  // Returns the fragment that `descriptor` names. Returns a pending fragment if its buffer hasn't
  // arrived from the other node yet, and a null fragment if the range isn't within the buffer.
  Fragment GetFragment(const FragmentDescriptor& descriptor);

  // Allocates a block of at least `size` bytes. Takes it from the smallest blocks in the pool that
  // are large enough. Returns null if none of these is free.
  Fragment AllocateBlock(size_t size);
  bool FreeBlock(const Fragment& fragment);

  // Returns the number of bytes in all blocks of this size, whether they are free or not.
  size_t GetTotalBlockCapacity(size_t block_size);

  // Runs `callback` when the buffer has arrived, or at once if it is already there.
  void WaitForBufferAsync(BufferId id, base::OnceClosure callback);

  // Destroys the callbacks that wait for a buffer, without running them. From then on,
  // `WaitForBufferAsync` also destroys callbacks whose buffer is missing. Call this function when
  // no further buffer will arrive.
  void CancelBufferWaits();

 private:
  // The blocks of one size in all buffers.
  class BlockAllocatorPool {
   public:
    void Add(BufferId id, uint8_t* buffer, const BlockAllocator& allocator);
    Fragment Allocate();
    bool Free(const Fragment& fragment) const;
    size_t capacity() const { return capacity_; }

   private:
    struct Entry {
      BufferId id;
      uint8_t* buffer;
      BlockAllocator allocator;
    };

    std::vector<Entry> entries_;
    std::map<BufferId, size_t> index_of_buffer_;
    // The index of the entry in which `Allocate` looks first: the one where it last found a free
    // block.
    size_t active_ = 0;
    size_t capacity_ = 0;
  };

  base::Lock lock_;
  std::map<BufferId, DriverMemoryMapping> mappings_;
  std::map<size_t, BlockAllocatorPool> pools_;
  std::map<BufferId, std::vector<base::OnceClosure>> waits_;
  bool waits_cancelled_ = false;
};

}  // namespace ipc_core

#endif  // IPC_CORE_MEMORY_BUFFER_POOL_H_
