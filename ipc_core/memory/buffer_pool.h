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

// The buffers of one link that are mapped here, and the blocks in them. A buffer stays as long as
// the pool. May be used on any thread; callbacks run, and are destroyed, without its lock.
class BufferPool {
 public:
  // Adds a buffer and runs the callbacks that wait for it, oldest first. False, and nothing
  // changes, if the id is taken, the buffer is too large for 32-bit offsets, an allocator lies
  // outside it, or the block sizes aren't distinct powers of two.
  bool AddBlockBuffer(BufferId id, DriverMemoryMapping mapping,
                      std::span<const BlockAllocator> allocators);

  // Pending if the buffer is unknown, null if the range doesn't lie within it.
  Fragment GetFragment(const FragmentDescriptor& descriptor);

  // A block of the smallest existing block size that holds `size`. Null if all those are taken.
  Fragment AllocateBlock(size_t size);
  bool FreeBlock(const Fragment& fragment);

  // The bytes in blocks of this size, free or not.
  size_t GetTotalBlockCapacity(size_t block_size);

  // Runs `callback` when the buffer is there, which may be now.
  void WaitForBufferAsync(BufferId id, base::OnceClosure callback);

  // No further buffer will come: callbacks that wait, now or later, are destroyed without running.
  void CancelBufferWaits();

 private:
  // All blocks of one size.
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
    // The entry that had a free block last.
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
