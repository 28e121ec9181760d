// How a partition allocates, resizes and frees slots.

#include <string.h>

#include <algorithm>
#include <bit>

#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/partition_arena/thread_cache.h"

namespace partition_arena {
namespace {

// Returns the metadata of the partition page that contains `pointer`. Only the metadata of a span's
// first page describes the span: call `PageEntry::span` to find it. Ends the process if the memory
// doesn't belong to the heap.
//
// Every free calls this function and has to wait for the result, so it must be fast. It first
// computes the address of the metadata as if `pointer` were in the regular pool, where most slots
// are, and corrects the address if that is wrong. It doesn't look up the span's first page, which
// would take one more memory access and isn't always needed.
[[gnu::always_inline]] inline PageEntry* Locate(const void* pointer) {
  const uintptr_t address = AddressOf(pointer);
  PageEntry* entry = PageEntry::Of(address, PoolHandle::kRegular);
  if (RoundDown(address, kPoolSize) != PoolSpace::Base(PoolHandle::kRegular)) [[unlikely]] {
    const PoolHandle pool = PoolSpace::HandleOf(address);
    Require(pool != PoolHandle::kNone);
    entry = PageEntry::Of(address, pool);
  }
  return entry;
}

}  // namespace

[[gnu::always_inline]] inline void* Partition::Allocate(unsigned flags, size_t size,
                                                        size_t span_alignment) {
  const size_t raw_size = RawSizeOf(size);
  return config_.thread_cache ? AllocateWithCache(flags, raw_size, span_alignment)
                              : AllocateUnderLock(flags, raw_size, span_alignment);
}

[[gnu::noinline]] void* Partition::AllocateUnderLock(unsigned flags, size_t raw_size,
                                                     size_t span_alignment) {
  // A slot span is only aligned to the size of a partition page. If a request needs a larger
  // alignment, the sentinel bucket makes `AllocFromBucket` create a direct map for it.
  Bucket& bucket = buckets_[span_alignment > PartitionPageSize() ? kSentinelBucketIndex
                                                                 : BucketIndexFor(raw_size)];
  bool fresh = false;
  lock_.Acquire();
  const uintptr_t slot = AllocFromBucket(bucket, flags, raw_size, span_alignment, fresh);
  lock_.Release();
  return slot ? HandOut(slot, bucket, raw_size, (flags & kZeroFill) && !fresh) : nullptr;
}

[[gnu::noinline]] void* Partition::AllocateWithCache(unsigned flags, size_t raw_size,
                                                     size_t span_alignment) {
  const size_t index = BucketIndexFor(raw_size);
  ThreadCache* const cache = ThreadCache::GetOrCreate(*this);
  if (cache && std::max(raw_size, span_alignment) <= PartitionPageSize()) [[likely]] {
    if (const uintptr_t slot = cache->TryAlloc(index)) [[likely]]
      return HandOut(slot, buckets_[index], raw_size, flags & kZeroFill);
  }
  void* const memory = AllocateUnderLock(flags, raw_size, span_alignment);
  if (cache && memory) cache->CountAllocation(UsableSize(memory));
  return memory;
}

[[gnu::always_inline]] inline void* Partition::HandOut(uintptr_t slot, const Bucket& bucket,
                                                       size_t raw_size, bool clear) {
  if (config_.brp) [[unlikely]]
    InitRefCount(slot, bucket.slot_size);
  if (clear)
    memset(PointerTo(slot), 0, (bucket.has_raw_size ? raw_size : bucket.slot_size) - extras_);
  return PointerTo(slot);
}

uintptr_t Partition::AllocSlowPath(Bucket& bucket, unsigned flags, size_t raw_size,
                                   size_t span_alignment, bool& fresh) {
  fresh = bucket.is_direct_map();
  SlotSpan* const span = bucket.is_direct_map() ? DirectMapAlloc(flags, raw_size, span_alignment)
                                                : bucket.FindUsableSpan(*this, flags, fresh);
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
  // Rounds the size of the slot up to a power of two. A slot span begins at the start of a
  // partition page and contains slots of equal size. So if this size is a power of two, every slot
  // is aligned to its own size, or to a partition page if that is smaller.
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
    SlotSpan* const span = Locate(pointer)->span();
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

[[gnu::always_inline]] inline bool Partition::TryFreeToCache(uintptr_t slot) {
  ThreadCache* const cache = config_.thread_cache ? ThreadCache::Get(*this) : nullptr;
  return cache && cache->TryFree(slot);
}

[[gnu::noinline]] void Partition::FreeUnderLock(uintptr_t slot, SlotSpan* span) {
  const ScopedLock hold(lock_);
  FreeToSpan(slot, span);
}

void Partition::FreeUnreferenced(uintptr_t slot, SlotSpan* span) {
  if (config_.zero_on_free && span->bucket->SlotsPerSpan() > 1)
    memset(PointerTo(slot), 0, span->bucket->slot_size - extras_);
  if (!TryFreeToCache(slot)) FreeUnderLock(slot, span);
}

[[gnu::always_inline]] inline void Partition::FreeSlot(uintptr_t slot, PageEntry* entry) {
  __builtin_prefetch(PointerTo(slot), /*write=*/1);
  if (!config_.brp && !config_.zero_on_free) [[likely]] {
    if (!TryFreeToCache(slot)) FreeUnderLock(slot, entry->span());
  } else if (!config_.brp || ReleaseByOwner(slot, entry->span())) {
    FreeUnreferenced(slot, entry->span());
  }
}

void Partition::Free(void* pointer) {
  if (!pointer) return;
  PageEntry* const entry = Locate(pointer);
  entry->partition().FreeSlot(AddressOf(pointer), entry);
}

void Partition::FreeWithSize(void* pointer, size_t size) {
  if (!pointer) return;
  PageEntry* const entry = Locate(pointer);
  Partition& owner = entry->partition();
  if (owner.config_.use_free_size && owner.config_.strict_free_size_check) [[unlikely]]
    Require(owner.UsableSizeForRequest(size) == entry->span()->bucket->slot_size - owner.extras_);
  owner.FreeSlot(AddressOf(pointer), entry);
}

void Partition::FreeInPartition(void* pointer) {
  if (!pointer) return;
  Require(PoolSpace::HandleOf(AddressOf(pointer)) == pool_);
  FreeSlot(AddressOf(pointer), PageEntry::Of(AddressOf(pointer), pool_));
}

size_t Partition::UsableSize(const void* pointer) {
  if (!pointer) return 0;
  PageEntry* const entry = Locate(pointer);
  return entry->span()->UtilizedSlotSize() - entry->partition().extras_;
}

size_t Partition::UsableSizeForRequest(size_t size) const {
  const size_t raw_size = RawSizeOf(size);
  if (raw_size > kMaxDirectMappedSize) return size;
  const Bucket& bucket = buckets_[BucketIndexFor(raw_size)];
  return (bucket.is_direct_map() ? RoundUp(raw_size, SystemPageSize()) : bucket.slot_size) -
         extras_;
}

}  // namespace partition_arena
