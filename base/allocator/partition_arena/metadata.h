#ifndef BASE_ALLOCATOR_PARTITION_ARENA_METADATA_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_METADATA_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>

#include "base/allocator/partition_arena/free_slot_link.h"
#include "base/allocator/partition_arena/layout.h"
#include "base/allocator/partition_arena/pool_space.h"

// What the heap knows about its memory. Each super page has one system page of metadata: a
// `SuperPageHeader`, then a `PageEntry` for every further partition page. The entry of a slot
// span's first page is the `SlotSpan`, which leads to its `Bucket`.
//
// Lists and counters need the lock of the partition. What leads from a slot to its span, bucket,
// size and partition doesn't change while the slot is allocated, and is read without.
namespace partition_arena {

class Partition;
struct Bucket;

// What a request does when memory is short.
enum AllocationFlags : unsigned {
  kOrDie = 0,
  kReturnNull = 1 << 0,
  kZeroFill = 1 << 1,
  // Answers null rather than ask the kernel for anything.
  kFastPathOnly = 1 << 5,
};

struct SuperPageHeader {
  Partition* partition;
  SuperPageHeader* next;
  // 1, or 0 for a direct map.
  uint16_t super_page_count;
  // Those that are neither empty nor decommitted.
  uint16_t non_empty_spans;
};

// A run of partition pages that is cut into equal slots. It is in one of four states:
//
//   active        has allocated slots, and free or unprovisioned ones
//   full          has only allocated slots
//   empty         has none, but still its memory; waits in the partition's ring of empty spans
//   decommitted   has given its memory back
//
// Slots are unprovisioned until their system page is first needed, which keeps it untouched.
struct SlotSpan {
  constexpr SlotSpan() {}

  // Where an active list without spans points. It has no free slot and can't be written.
  static SlotSpan* Sentinel();
  // `address` lies in a span, or is the start of a direct map's slot.
  static SlotSpan* Of(uintptr_t address, PoolHandle pool);

  void Init(Bucket* owner);

  uintptr_t Start(PoolHandle pool) const;
  SuperPageHeader& super_page() const {
    return *PointerTo<SuperPageHeader>(RoundDown(AddressOf(this), SystemPageSize()));
  }
  Partition& partition() const { return *super_page().partition; }

  bool is_empty() const { return !allocated_slots && freelist_head; }
  // The bytes that have been written to, in whole system pages.
  size_t DirtySize() const;

  // The size of the request, if the bucket `has_raw_size`. Kept in the span's second entry.
  size_t raw_size() const {
    size_t size;
    memcpy(&size, SecondEntry(), sizeof(size));
    return size;
  }
  void set_raw_size(size_t size) { memcpy(SecondEntry(), &size, sizeof(size)); }
  // That if there is one, else the size of a slot.
  size_t UtilizedSlotSize() const;

  // Allocates the head of the freelist.
  uintptr_t PopFreeSlot(uintptr_t pool_mask);
  // For a span with an empty freelist: allocates the next unprovisioned slot, and puts those on the
  // freelist that end in the same system page.
  uintptr_t ProvisionAndAllocOne(PoolHandle pool);

  // After a free that left the span empty or no longer full. Releases a direct map, for which it
  // lets go of the lock for a while; the span is then gone.
  void FreeSlowPath();
  // Takes the span out of the ring of empty spans, where it may have been used again.
  void DecommitIfEmpty(Partition& partition);

  FreeSlotLink* freelist_head = nullptr;
  SlotSpan* next_span = nullptr;
  Bucket* bucket = nullptr;
  uint32_t allocated_slots : 15 = 0;
  uint32_t unprovisioned_slots : 15 = 0;
  // A full span is on no list, once its bucket has noticed.
  uint32_t marked_full : 1 = 0;
  uint16_t : 0;
  uint16_t freelist_is_sorted : 1 = 0;
  uint16_t in_empty_ring : 1 = 0;
  uint16_t empty_ring_index : 10 = 0;
  uint16_t : 0;

 private:
  void* SecondEntry() const { return PointerTo(AddressOf(this) + sizeof(SlotSpan)); }
  void JoinEmptyRing(Partition& partition);
};

// Only in the first page of a span is the `SlotSpan` one. This byte lies in its padding.
struct PageEntry : SlotSpan {
  static PageEntry* Of(uintptr_t address, PoolHandle pool) {
    const uintptr_t first = RoundDown(address, kSuperPageSize) + PoolSpace::MetadataOffset(pool);
    return PointerTo<PageEntry>(first) + (address % kSuperPageSize >> PartitionPageShift());
  }

  SlotSpan* span() { return this - page.offset; }

  struct Page {
    // In entries, back to the span's first. In the padding of a direct map, forward to its slot's.
    uint8_t offset : 6;
    // The page belongs to a span.
    uint8_t valid : 1;
    // The page was skipped to align a direct map.
    uint8_t has_valid_span_after : 1;
  } page;
};
static_assert(sizeof(SlotSpan) == 32 && sizeof(PageEntry) == 32);

// The slots of one size in a partition.
struct Bucket {
  static constexpr int kReciprocalShift = 42;

  void Init(size_t size);

  // Also true for the sentinel bucket, which stands for all direct maps to come.
  bool is_direct_map() const { return system_pages_per_span == 0; }
  size_t SpanSize() const { return size_t{system_pages_per_span} << SystemPageShift(); }
  size_t SlotsPerSpan() const { return DivideBySlotSize(SpanSize()); }
  // For up to a super page.
  size_t DivideBySlotSize(size_t bytes) const { return bytes * reciprocal >> kReciprocalShift; }

  // Sorts spans out of the active list until its head can serve a request. False if none can.
  bool SelectActiveSpan();
  // Makes the head of the active list a span that can serve a request, and returns it; or null if
  // `flags` allow. Sets `fresh` if its next slot reads as zero.
  SlotSpan* FindUsableSpan(Partition& partition, unsigned flags, bool& fresh);
  void PushActiveSpan(SlotSpan* span);

  // Also holds spans that have become full, empty or decommitted since the list was last walked.
  SlotSpan* active_spans = SlotSpan::Sentinel();
  // Also holds spans that have been decommitted since.
  SlotSpan* empty_spans = nullptr;
  SlotSpan* decommitted_spans = nullptr;
  uint32_t slot_size = 0;
  uint32_t full_spans = 0;
  uint64_t reciprocal = 0;
  uint8_t system_pages_per_span = 0;
  // Spans hold one slot and remember how much of it was asked for.
  bool has_raw_size = true;

 private:
  SlotSpan* ReuseEmptySpan(Partition& partition);
  SlotSpan* RecommitSpan(Partition& partition);
  SlotSpan* AllocNewSpan(Partition& partition, unsigned flags);
};

// The metadata of a direct map, from the entry of its slot's first page on. It looks like a span
// with one slot, so freeing and measuring need no special case.
struct DirectMapHeader {
  static DirectMapHeader& Of(SlotSpan* span) {
    return *PointerTo<DirectMapHeader>(AddressOf(span));
  }

  PageEntry span;
  PageEntry second_page;
  // Its slot size is what is committed.
  Bucket bucket;
  DirectMapHeader* next;
  DirectMapHeader* previous;
  size_t reservation_size;
  // Between the reservation's first partition page and the slot.
  size_t padding;
};

struct SlotBounds {
  uintptr_t start = 0;
  size_t size = 0;
};

// The slot that holds `address` of `pool`, wherever in it; zeros if there is none.
SlotBounds FindSlotStart(uintptr_t address, PoolHandle pool);

inline SlotSpan* SlotSpan::Sentinel() {
  static constexpr SlotSpan kSentinel;
  return const_cast<SlotSpan*>(&kSentinel);
}

inline SlotSpan* SlotSpan::Of(uintptr_t address, PoolHandle pool) {
  return PageEntry::Of(address, pool)->span();
}

inline size_t SlotSpan::UtilizedSlotSize() const {
  return bucket->has_raw_size ? raw_size() : bucket->slot_size;
}

inline uintptr_t SlotSpan::PopFreeSlot(uintptr_t pool_mask) {
  FreeSlotLink* const slot = freelist_head;
  freelist_head = slot->NextInSpan(pool_mask, bucket->slot_size);
  __builtin_prefetch(freelist_head);
  ++allocated_slots;
  return AddressOf(slot);
}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_METADATA_H_
