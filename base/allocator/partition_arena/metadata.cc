/*
 * Lays out slot spans and turns addresses back into slots. A bucket first fixes the span size and
 * a reciprocal for its slot size. Spans then use both to provision slots, and `FindSlotStart` uses
 * them to round an address down to its slot.
 */
#include "base/allocator/partition_arena/metadata.h"

namespace partition_arena {
namespace {

constexpr size_t kMaxSystemPagesPerSmallSpan = 4 * kSystemPagesPerPartitionPage;

// Returns how many system pages a span with slots of `slot_size` should have, so that the smallest
// part of its memory is wasted. These bytes count as wasted:
//
// - the bytes after the last slot, which are too few for another slot
// - 8 bytes of the kernel's page table for each system page that the span leaves unused in its last
//   partition page
size_t BestSystemPagesPerSpan(size_t slot_size) {
  size_t best_pages = 0;
  double best_ratio = 1.0;
  for (size_t pages = kSystemPagesPerPartitionPage - 1; pages <= kMaxSystemPagesPerSmallSpan;
       ++pages) {
    const size_t span_size = pages * SystemPageSize();
    const size_t unused_pages = RoundUp(pages, kSystemPagesPerPartitionPage) - pages;
    const size_t waste = span_size % slot_size + sizeof(void*) * unused_pages;
    const double ratio = static_cast<double>(waste) / static_cast<double>(span_size);
    // A span too small for one slot has a ratio of at least 1, so it is never chosen. On a tie,
    // the smaller span wins.
    if (ratio < best_ratio) {
      best_ratio = ratio;
      best_pages = pages;
    }
  }
  return best_pages;
}

}  // namespace

void Bucket::Init(size_t size) {
  const bool is_large = size > kMaxSystemPagesPerSmallSpan * SystemPageSize();
  const size_t pages = is_large ? size / SystemPageSize() : BestSystemPagesPerSpan(size);
  // A large bucket has one slot per span, so its size must be a whole number of system pages.
  Require(pages > 0 && pages <= UINT8_MAX && (!is_large || size % SystemPageSize() == 0));

  *this = {};
  slot_size = static_cast<uint32_t>(size);
  // Rounded up, because exact multiples would otherwise come out one too small. For 48 this is
  // 91625968982, and 96 bytes give 2 slots. With 91625968981 they would give 1.
  reciprocal = ((uint64_t{1} << kReciprocalShift) - 1) / size + 1;
  system_pages_per_span = static_cast<uint8_t>(pages);
  // `SlotsPerSpan` reads the fields set above. The raw size is stored in the entry of the second
  // partition page, so the span must reach that page.
  has_raw_size = size > 32768 && SlotsPerSpan() == 1 && pages > kSystemPagesPerPartitionPage;
}

void SlotSpan::Init(Bucket* owner) {
  freelist_head = nullptr;
  next_span = nullptr;
  bucket = owner;
  allocated_slots = unprovisioned_slots = marked_full = 0;
  in_empty_ring = empty_ring_index = 0;
  freelist_is_sorted = true;
}

uintptr_t SlotSpan::Start(PoolHandle pool) const {
  // An entry's index in the metadata page is also the index of its partition page. The entry at
  // byte 96 has index 3.
  const size_t page_index = AddressOf(this) % SystemPageSize() / sizeof(PageEntry);
  return AddressOf(&super_page()) - PoolSpace::MetadataOffset(pool) +
         (page_index << PartitionPageShift());
}

size_t SlotSpan::DirtySize() const {
  const size_t provisioned_slots = bucket->SlotsPerSpan() - unprovisioned_slots;
  return RoundUp(provisioned_slots * bucket->slot_size, SystemPageSize());
}

uintptr_t SlotSpan::ProvisionAndAllocOne(PoolHandle pool) {
  const size_t size = bucket->slot_size;
  // The freelist is empty, so all provisioned slots are allocated, and they lie at the front of
  // the span.
  const uintptr_t slot = Start(pool) + allocated_slots * size;
  // With 48-byte slots and 4 KiB pages, the first call provisions 85 slots. The next call begins
  // with the slot that crosses into the second page.
  const size_t count = bucket->DivideBySlotSize(RoundUp(slot + size, SystemPageSize()) - slot);
  ++allocated_slots;
  unprovisioned_slots -= count;

  const uintptr_t pool_mask = PoolSpace::BaseMask(pool);
  FreeSlotLink* head = nullptr;
  // Goes backwards so that the list is in address order. Slot 0 is left out because it is
  // returned.
  for (size_t i = count - 1; i > 0; --i) {
    FreeSlotLink* const link = FreeSlotLink::At(slot + i * size);
    link->SetNext(head, pool_mask);
    head = link;
  }
  freelist_head = head;
  freelist_is_sorted = true;
  return slot;
}

SlotBounds FindSlotStart(uintptr_t address, PoolHandle pool) {
  Require(pool != PoolHandle::kNone);
  const uint16_t offset = PoolSpace::Offsets(pool).EntryOf(address);
  if (offset == ReservationOffsets::kNotReserved) return {};

  if (offset == ReservationOffsets::kNormalBuckets) {
    if (!PageEntry::Of(address, pool)->page.valid) return {};
    const SlotSpan* const span = SlotSpan::Of(address, pool);
    const Bucket& bucket = *span->bucket;
    const uintptr_t start = span->Start(pool);
    return {start + bucket.slot_size * bucket.DivideBySlotSize(address - start), bucket.slot_size};
  }

  // In a direct map, `offset` counts the super pages from the start of the reservation.
  const uintptr_t reservation = RoundDown(address, kSuperPageSize) - offset * kSuperPageSize;
  const PageEntry* const first = PageEntry::Of(reservation + PartitionPageSize(), pool);
  // Skips the padding in front of an aligned slot. Without padding, the offset is 0.
  const SlotSpan* const span = first + first->page.offset;
  return {span->Start(pool), span->bucket->slot_size};
}

}  // namespace partition_arena
