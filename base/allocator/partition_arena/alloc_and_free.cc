// The roads of a request through a partition.

#include <string.h>

#include <algorithm>
#include <bit>

#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/partition_arena/thread_cache.h"

namespace partition_arena {
namespace {

// Ends the process for memory that isn't the heap's.
[[gnu::always_inline]] inline SlotSpan* SpanOfSlot(const void* pointer) {
  const PoolHandle pool = PoolSpace::HandleOf(AddressOf(pointer));
  Require(pool != PoolHandle::kNone);
  return SlotSpan::Of(AddressOf(pointer), pool);
}

}  // namespace

[[gnu::always_inline]] inline void* Partition::Allocate(unsigned flags, size_t size,
                                                        size_t span_alignment) {
  const size_t raw_size = RawSizeOf(size);
  const size_t index = BucketIndexFor(raw_size);
  Bucket& bucket = buckets_[index];
  ThreadCache* const cache = config_.thread_cache ? ThreadCache::GetOrCreate(*this) : nullptr;

  uintptr_t slot = 0;
  bool fresh = false;
  if (cache && std::max(raw_size, span_alignment) <= PartitionPageSize())
    slot = cache->TryAlloc(index);
  if (!slot) {
    const ScopedLock hold(lock_);
    slot = AllocFromBucket(bucket, flags, raw_size, span_alignment, fresh);
    if (!slot) return nullptr;
  }

  const auto usable_size = [&] {
    return (bucket.has_raw_size ? raw_size : bucket.slot_size) - extras_;
  };
  if (cache) cache->CountAllocation(usable_size());
  if (config_.brp) [[unlikely]]
    InitRefCount(slot, bucket.slot_size);
  if ((flags & kZeroFill) && !fresh) memset(PointerTo(slot), 0, usable_size());
  return PointerTo(slot);
}

uintptr_t Partition::AllocSlowPath(Bucket& bucket, unsigned flags, size_t raw_size,
                                   size_t span_alignment, bool& fresh) {
  fresh = bucket.is_direct_map();
  SlotSpan* const span = bucket.is_direct_map()
                             ? DirectMapAlloc(flags, raw_size, span_alignment)
                             : bucket.FindUsableSpan(*this, flags, span_alignment, fresh);
  if (!span) {
    FailRequest(flags, ReportPartitionOutOfMemory, raw_size);
    return 0;
  }
  Require(CheckSpanIntegrity(span));
  if (span->bucket->has_raw_size) span->set_raw_size(raw_size);
  AddAllocatedBytes(span->bucket->slot_size);
  if (!span->freelist_head) return span->ProvisionAndAllocOne(pool_);
  const uintptr_t slot = span->PopFreeSlot(pool_mask_);
  FreeSlotLink::At(slot)->Clear();
  return slot;
}

void* Partition::Alloc(size_t size) { return Allocate(kOrDie, size, PartitionPageSize()); }

void* Partition::AllocUnchecked(size_t size) {
  return Allocate(kReturnNull, size, PartitionPageSize());
}

void* Partition::AllocZeroed(size_t size) { return Allocate(kZeroFill, size, PartitionPageSize()); }

void* Partition::AllocZeroedUnchecked(size_t size) {
  return Allocate(kZeroFill | kReturnNull, size, PartitionPageSize());
}

void* Partition::AllocateAligned(unsigned flags, size_t alignment, size_t size) {
  Require(std::has_single_bit(alignment) && alignment <= kMaxAlignment);
  // Spans and direct maps start at a partition page, so slots whose size is a power of two are
  // aligned to that size, up to the partition page.
  const size_t raw_size = RawSizeOf(size);
  if (alignment > kSlotAlignment && alignment <= PartitionPageSize() &&
      raw_size <= kMaxBucketedSize) {
    size = std::bit_ceil(std::max(raw_size, alignment)) - extras_;
  }
  return Allocate(flags, size, std::max(alignment, PartitionPageSize()));
}

void* Partition::AlignedAlloc(size_t alignment, size_t size) {
  return AllocateAligned(kOrDie, alignment, size);
}

void* Partition::AlignedAllocUnchecked(size_t alignment, size_t size) {
  return AllocateAligned(kReturnNull, alignment, size);
}

bool Partition::TryResizeInPlace(SlotSpan* span, size_t new_size) {
  if (span->bucket->is_direct_map()) {
    const ScopedLock hold(lock_);
    return TryResizeDirectMapInPlace(span, new_size);
  }
  const size_t raw_size = RawSizeOf(new_size);
  if (&buckets_[BucketIndexFor(raw_size)] != span->bucket) return false;
  if (span->bucket->has_raw_size) span->set_raw_size(raw_size);
  return true;
}

void* Partition::Reallocate(unsigned flags, void* pointer, size_t new_size) {
  if (pointer && new_size == 0) {
    Free(pointer);
    return nullptr;
  }
  if (new_size > kMaxDirectMappedSize) {
    if (flags & kReturnNull) return nullptr;
    ReportExcessiveSize(new_size);
  }
  if (pointer) {
    SlotSpan* const span = SpanOfSlot(pointer);
    Require(CheckSpanIntegrity(span));
    if (span->partition().TryResizeInPlace(span, new_size)) return pointer;
  }
  void* const moved = Allocate(flags, new_size, PartitionPageSize());
  if (pointer && moved) {
    memcpy(moved, pointer, std::min(UsableSize(pointer), new_size));
    Free(pointer);
  }
  return moved;
}

void* Partition::Realloc(void* pointer, size_t new_size) {
  return Reallocate(kOrDie, pointer, new_size);
}

void* Partition::ReallocUnchecked(void* pointer, size_t new_size) {
  return Reallocate(kReturnNull, pointer, new_size);
}

[[gnu::always_inline]] inline void Partition::FreeToCacheOrSpan(uintptr_t slot, SlotSpan* span) {
  if (config_.thread_cache && !span->bucket->is_direct_map()) {
    ThreadCache* const cache = ThreadCache::Get(*this);
    const size_t index = static_cast<size_t>(span->bucket - buckets_);
    if (cache && cache->TryFree(slot, index, span->UtilizedSlotSize() - extras_)) return;
  }
  const ScopedLock hold(lock_);
  FreeToSpan(slot, span);
}

void Partition::FreeUnreferenced(uintptr_t slot, SlotSpan* span) {
  if (config_.zero_on_free && span->bucket->SlotsPerSpan() > 1)
    memset(PointerTo(slot), 0, span->bucket->slot_size - extras_);
  FreeToCacheOrSpan(slot, span);
}

[[gnu::always_inline]] inline void Partition::FreeSlot(uintptr_t slot, SlotSpan* span) {
  __builtin_prefetch(PointerTo(slot), /*write=*/1);
  if (!config_.brp && !config_.zero_on_free) [[likely]]
    return FreeToCacheOrSpan(slot, span);
  if (!config_.brp || ReleaseByOwner(slot, span)) FreeUnreferenced(slot, span);
}

void Partition::Free(void* pointer) {
  if (!pointer) return;
  SlotSpan* const span = SpanOfSlot(pointer);
  span->partition().FreeSlot(AddressOf(pointer), span);
}

void Partition::FreeWithSize(void* pointer, size_t size) {
  if (!pointer) return;
  SlotSpan* const span = SpanOfSlot(pointer);
  Partition& owner = span->partition();
  if (owner.config_.use_free_size && owner.config_.strict_free_size_check) [[unlikely]]
    Require(owner.UsableSizeForRequest(size) == span->bucket->slot_size - owner.extras_);
  owner.FreeSlot(AddressOf(pointer), span);
}

void Partition::FreeInPartition(void* pointer) {
  if (!pointer) return;
  Require(PoolSpace::HandleOf(AddressOf(pointer)) == pool_);
  FreeSlot(AddressOf(pointer), SlotSpan::Of(AddressOf(pointer), pool_));
}

size_t Partition::UsableSize(const void* pointer) {
  if (!pointer) return 0;
  const SlotSpan* const span = SpanOfSlot(pointer);
  return span->UtilizedSlotSize() - span->partition().extras_;
}

size_t Partition::UsableSizeForRequest(size_t size) const {
  const size_t raw_size = RawSizeOf(size);
  if (raw_size > kMaxDirectMappedSize) return size;
  const Bucket& bucket = buckets_[BucketIndexFor(raw_size)];
  return (bucket.is_direct_map() ? RoundUp(raw_size, SystemPageSize()) : bucket.slot_size) -
         extras_;
}

}  // namespace partition_arena
