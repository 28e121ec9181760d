/*
 * Keeps the mappings of shared buffers by id and hands out blocks from them. `AddBlockBuffer`
 * stores a mapping and sorts its allocators into pools by block size, which `AllocateBlock` and
 * `FreeBlock` then use. `GetFragment` turns a descriptor into an address, and `WaitForBufferAsync`
 * reports when a buffer is there. `lock_` guards this shared state, and callbacks run after it is
 * released.
 */
#include "ipc_core/memory/buffer_pool.h"

#include <bit>
#include <utility>

namespace ipc_core {
namespace {

bool AllocatorsSuit(std::span<const uint8_t> buffer, std::span<const BlockAllocator> allocators) {
  // Each accepted size is a power of two, so its own bit marks it as seen: 64 and 256 give 0x140,
  // and a second 64 is refused.
  uint32_t sizes_seen = 0;
  for (const BlockAllocator& allocator : allocators) {
    const std::span<const uint8_t> region = allocator.region();
    const uint32_t size = allocator.block_size();
    if (region.data() < buffer.data() ||
        region.data() + region.size() > buffer.data() + buffer.size() ||
        !std::has_single_bit(size) || (sizes_seen & size) != 0) {
      return false;
    }
    sizes_seen |= size;
  }
  return true;
}

}  // namespace

void BufferPool::BlockAllocatorPool::Add(BufferId id, uint8_t* buffer,
                                         const BlockAllocator& allocator) {
  index_of_buffer_[id] = entries_.size();
  entries_.push_back({id, buffer, allocator});
  capacity_ += allocator.capacity();
}

Fragment BufferPool::BlockAllocatorPool::Allocate() {
  // Starts with the allocator that last had a free block and tries each one once. If all fail,
  // `active_` is back where it started.
  for (size_t tried = 0; tried < entries_.size(); ++tried) {
    const Entry& entry = entries_[active_];
    if (uint8_t* block = entry.allocator.Allocate()) {
      return {{entry.id, static_cast<uint32_t>(block - entry.buffer), entry.allocator.block_size()},
              block};
    }
    active_ = (active_ + 1) % entries_.size();
  }
  return {};
}

bool BufferPool::BlockAllocatorPool::Free(const Fragment& fragment) const {
  const auto found = index_of_buffer_.find(fragment.buffer_id());
  return found != index_of_buffer_.end() &&
         entries_[found->second].allocator.Free(fragment.address());
}

bool BufferPool::AddBlockBuffer(BufferId id, DriverMemoryMapping mapping,
                                std::span<const BlockAllocator> allocators) {
  const std::span<uint8_t> buffer = mapping.bytes();
  if (buffer.empty() || buffer.size() > UINT32_MAX || !AllocatorsSuit(buffer, allocators)) {
    return false;
  }

  std::vector<base::OnceClosure> callbacks;
  {
    base::AutoLock lock(lock_);
    if (!mappings_.try_emplace(id, std::move(mapping)).second) return false;
    for (const BlockAllocator& allocator : allocators) {
      pools_[allocator.block_size()].Add(id, buffer.data(), allocator);
    }
    // Happens under the same lock as the insertion, so a concurrent `WaitForBufferAsync` either
    // finds the mapping or has its callback in this list.
    if (auto waits = waits_.extract(id)) callbacks = std::move(waits.mapped());
  }
  for (base::OnceClosure& callback : callbacks) std::move(callback).Run();
  return true;
}

Fragment BufferPool::GetFragment(const FragmentDescriptor& descriptor) {
  if (descriptor.is_null()) return {};
  base::AutoLock lock(lock_);
  const auto found = mappings_.find(descriptor.buffer_id);
  // Keeps the descriptor but has no address, which tells an unknown buffer apart from a range that
  // doesn't fit its buffer.
  if (found == mappings_.end()) return {descriptor, nullptr};
  const std::span<uint8_t> buffer = found->second.bytes();
  if (uint64_t{descriptor.offset} + descriptor.size > buffer.size()) return {};
  return {descriptor, buffer.data() + descriptor.offset};
}

Fragment BufferPool::AllocateBlock(size_t size) {
  base::AutoLock lock(lock_);
  // Finds the smallest block size that fits: with blocks of 64 and 256 bytes, a request for 65
  // gets 256. If that pool is full, larger ones aren't tried.
  const auto pool = pools_.lower_bound(size);
  return pool != pools_.end() ? pool->second.Allocate() : Fragment();
}

bool BufferPool::FreeBlock(const Fragment& fragment) {
  base::AutoLock lock(lock_);
  const auto pool = pools_.find(fragment.size());
  return pool != pools_.end() && pool->second.Free(fragment);
}

size_t BufferPool::GetTotalBlockCapacity(size_t block_size) {
  base::AutoLock lock(lock_);
  const auto pool = pools_.find(block_size);
  return pool != pools_.end() ? pool->second.capacity() : 0;
}

void BufferPool::WaitForBufferAsync(BufferId id, base::OnceClosure callback) {
  {
    base::AutoLock lock(lock_);
    if (!mappings_.contains(id)) {
      if (!waits_cancelled_) waits_[id].push_back(std::move(callback));
      return;
    }
  }
  std::move(callback).Run();
}

void BufferPool::CancelBufferWaits() {
  // Declared before the lock, so the callbacks are destroyed after its release. Whatever they own
  // may then use the pool without a deadlock.
  decltype(waits_) waits;
  base::AutoLock lock(lock_);
  waits_cancelled_ = true;
  waits.swap(waits_);
}

}  // namespace ipc_core
