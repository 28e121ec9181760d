// The reference counts of slots, and the other functions of pointer_checks.h.

#include <string.h>

#include <atomic>

#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/partition_arena/pointer_checks.h"
#include "base/allocator/partition_arena/thread_cache.h"

namespace partition_arena {
namespace {

// The bits of a reference count. `kAllocated` is set until the program frees the slot. The bits of
// `kReferences` count the `raw_ptr`s to the slot. The thread that clears the last of these bits
// makes the slot free for other allocations.
constexpr uint32_t kAllocated = 1;
constexpr uint32_t kReferences = 0x7FFFFFFE;
// Sends the slot to the quarantine when the last reference is gone. Only a test sets this bit.
constexpr uint32_t kQuarantineRequest = 0x80000000;

constexpr uint32_t kOneReference = 2;
constexpr uint32_t kMostReferences = 0x3FFFFFFE;
constexpr int kFreedByte = 0xEF;

// Returns the reference count of a slot. It is in the last 4 bytes of the slot, unless the slot
// starts at a system page. Such a slot may be large, and the kernel would have to provide its last
// page only for the count. So these slots have their counts in a table, in the third system page of
// the super page.
std::atomic_ref<uint32_t> CountOf(uintptr_t slot, size_t slot_size) {
  const size_t page = SystemPageSize();
  if (slot % page != 0)
    return std::atomic_ref(*PointerTo<uint32_t>(slot + slot_size - sizeof(uint32_t)));
  const uintptr_t table = RoundDown(slot, kSuperPageSize) + 2 * page;
  const size_t bytes_per_page = page * page / kSuperPageSize;
  return std::atomic_ref(
      *PointerTo<uint32_t>(table + slot % kSuperPageSize / page * bytes_per_page));
}

SlotBounds ReferencedSlot(uintptr_t address) {
  const SlotBounds slot = FindSlotStart(address, PoolHandle::kBrp);
  Require(slot.start);
  return slot;
}

uintptr_t UsableEnd(const SlotBounds& slot, PoolHandle pool) {
  return slot.start + slot.size - SlotSpan::Of(slot.start, pool)->partition().extras();
}

}  // namespace

void Partition::InitRefCount(uintptr_t slot, size_t slot_size) {
  CountOf(slot, slot_size).store(kAllocated, std::memory_order_relaxed);
}

void SlotRefCount::Acquire(uintptr_t address) noexcept {
  if (!IsInBrpPool(address)) return;
  const SlotBounds slot = ReferencedSlot(address);
  const uint32_t before =
      CountOf(slot.start, slot.size).fetch_add(kOneReference, std::memory_order_relaxed);
  Require((before & kReferences) != kMostReferences && (before & (kReferences | kAllocated)));
}

void SlotRefCount::Release(uintptr_t address) noexcept {
  if (!IsInBrpPool(address)) return;
  const SlotBounds slot = ReferencedSlot(address);
  const std::atomic_ref<uint32_t> count = CountOf(slot.start, slot.size);
  if ((count.fetch_sub(kOneReference) & (kReferences | kAllocated)) != kOneReference) return;

  SlotSpan* const span = SlotSpan::Of(slot.start, PoolHandle::kBrp);
  Partition& partition = span->partition();
  partition.held_.bytes -= slot.size;
  --partition.held_.slots;
  if (!(count.fetch_and(~kQuarantineRequest) & kQuarantineRequest))
    return partition.FreeUnreferenced(slot.start, span);
  ThreadCache* const cache = partition.config_.thread_cache ? ThreadCache::Get(partition) : nullptr;
  (cache ? cache->quarantine() : partition.first_quarantine()).Quarantine(PointerTo(slot.start));
}

bool Partition::ReleaseByOwner(uintptr_t slot, SlotSpan* span) {
  // The span must be read before `kAllocated` is cleared. Afterwards another thread may drop the
  // last reference at any moment, and so free the slot and its span.
  const size_t slot_size = span->bucket->slot_size;
  const std::atomic_ref<uint32_t> count = CountOf(slot, slot_size);
  const bool poisoned = count.load() & kReferences;
  if (poisoned) memset(PointerTo(slot), kFreedByte, span->UtilizedSlotSize() - extras_);

  const uint32_t before = count.fetch_and(~kAllocated);
  if (!(before & kAllocated)) ReportDoubleFreeOrCorruption(before, slot, span);
  if (!(before & kReferences)) return true;
  Require(poisoned);
  held_.bytes += slot_size;
  held_.cumulative_bytes += slot_size;
  ++held_.slots;
  ++held_.cumulative_slots;
  return false;
}

void Partition::ReportDoubleFreeOrCorruption(uint32_t count, uintptr_t slot, SlotSpan* span) {
  // Never releases the lock, so that no other thread changes the heap before the process has ended.
  lock_.Acquire();
  const DebugKeyValue record("refcount", count);
  const Bucket& bucket = *span->bucket;
  if (bucket.is_direct_map()) ReportUnspecifiedCorruption(bucket.slot_size);

  if (const ThreadCache* cache = config_.thread_cache ? ThreadCache::Get(*this) : nullptr)
    cache->ReportIfCached(slot, static_cast<size_t>(&bucket - buckets_));

  const size_t free_slots =
      bucket.SlotsPerSpan() - span->allocated_slots - span->unprovisioned_slots;
  const FreeSlotLink* link = span->freelist_head;
  for (size_t position = 0; link && position < free_slots; ++position) {
    if (AddressOf(link) == slot) ReportDoubleFree(bucket.slot_size, position);
    Require(PoolSpace::IsOwned(AddressOf(link)));
    link = link->NextInSpan(pool_mask_, bucket.slot_size);
  }
  ReportUnspecifiedCorruption(bucket.slot_size);
}

void CheckSameAllocation(uintptr_t address, uintptr_t new_address) noexcept {
  const SlotBounds slot = FindSlotStart(address, PoolHandle::kBrp);
  if (slot.start)
    Require(new_address >= slot.start && new_address <= UsableEnd(slot, PoolHandle::kBrp));
}

bool IsOutsideAllocation(const void* pointer, size_t length) noexcept {
  const uintptr_t address = AddressOf(pointer);
  const PoolHandle pool = PoolSpace::HandleOf(address);
  if (length == 0 || pool == PoolHandle::kNone) return false;
  const SlotBounds slot = FindSlotStart(address, pool);
  if (!slot.start) return false;
  uintptr_t end;
  Require(!__builtin_add_overflow(address, length, &end));
  return end > UsableEnd(slot, pool);
}

}  // namespace partition_arena
