#ifndef BASE_ALLOCATOR_PARTITION_ARENA_METADATA_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_METADATA_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>

#include "base/allocator/partition_arena/free_slot_link.h"
#include "base/allocator/partition_arena/layout.h"
#include "base/allocator/partition_arena/pool_space.h"

// The heap's records about its memory. partition.h shows how super pages, slot spans and slots
// contain each other.
//
// Each super page has one system page of metadata: a `SuperPageHeader`, followed by a `PageEntry`
// for each partition page except the first. The entry of a slot span's first page is the
// `SlotSpan`, which points to its `Bucket`.
//
// A thread must hold the partition's lock to use the lists and counters. But as long as a slot is
// allocated, its span, bucket, size and partition don't change. These can be read without the lock.
namespace partition_arena {

class Partition;
struct Bucket;

// The options of an allocation. Without `kReturnNull`, the process ends when memory runs out.
enum AllocationFlags : unsigned {
  kOrDie = 0,
  kReturnNull = 1 << 0,
  kZeroFill = 1 << 1,
  // Makes the request return null if the partition would have to commit more memory for it.
  kFastPathOnly = 1 << 5,
};

struct SuperPageHeader {
  Partition* partition;
  SuperPageHeader* next;
  // 1 if the super page contains slot spans, 0 if it belongs to a direct map.
  uint16_t super_page_count;
  // The number of slot spans in this super page that have at least one allocated slot.
  uint16_t non_empty_spans;
};

// A run of partition pages that is cut into slots of the same size. It is in one of four states:
//
//   active        some slots are allocated, others are free or unprovisioned
//   full          all slots are allocated
//   empty         no slot is allocated, but the span keeps its memory. It waits in the partition's
//                 ring of empty spans to be used again
//   decommitted   no slot is allocated, and the memory was given back to the kernel
//
// The slots of a new span are unprovisioned: they can be allocated, but aren't in the span's
// freelist yet. When the freelist is empty, the heap adds only the slots that end in the next
// system page. So the kernel needn't provide memory for the pages behind it before they are needed.
struct SlotSpan {
  constexpr SlotSpan() {}

  // Returns the sentinel, a span without slots in read-only memory. A bucket without active spans
  // points to the sentinel instead of null, so that an allocation needs one check less.
  static SlotSpan* Sentinel();
  // Returns the span that contains `address`. In a direct map, which is a span with a single slot,
  // `address` must be the start of the slot.
  static SlotSpan* Of(uintptr_t address, PoolHandle pool);

  void Init(Bucket* owner);

  uintptr_t Start(PoolHandle pool) const;
  SuperPageHeader& super_page() const {
    return *PointerTo<SuperPageHeader>(RoundDown(AddressOf(this), SystemPageSize()));
  }
  Partition& partition() const { return *super_page().partition; }

  bool is_empty() const { return !allocated_slots && freelist_head; }
  // Returns the size of the system pages for which the kernel may have provided memory. These are
  // the pages of all slots that are allocated or in the freelist.
  size_t DirtySize() const;

  // Returns the size that was requested for the span's only slot, plus the bytes that the heap
  // keeps for itself (`Partition::extras`). Only valid if `bucket->has_raw_size` is true. The size
  // is stored in the metadata of the span's second page.
  size_t raw_size() const {
    size_t size;
    memcpy(&size, SecondEntry(), sizeof(size));
    return size;
  }
  void set_raw_size(size_t size) { memcpy(SecondEntry(), &size, sizeof(size)); }
  // Returns `raw_size()` if `bucket->has_raw_size` is true, and `bucket->slot_size` otherwise.
  size_t UtilizedSlotSize() const;

  // Allocates the first slot of the freelist.
  uintptr_t PopFreeSlot(uintptr_t pool_mask);
  // Allocates the first unprovisioned slot, which is a slot that isn't in the freelist yet. Then
  // adds the following slots to the freelist, up to the end of the same system page. The freelist
  // must be empty before the call.
  uintptr_t ProvisionAndAllocOne(PoolHandle pool);

  // Must be called after a slot was freed, if the span is now empty or was marked full until then.
  // Puts the span into the right list. If the span belongs to a direct map, deletes the direct map,
  // and with it this span. The caller must hold the partition's lock, which is released for a while
  // when a direct map is deleted.
  void FreeSlowPath();
  // Removes the span from the partition's ring of empty spans. Then gives the span's memory back to
  // the kernel, unless a slot has been allocated in the meantime.
  void DecommitIfEmpty(Partition& partition);

  FreeSlotLink* freelist_head = nullptr;
  SlotSpan* next_span = nullptr;
  Bucket* bucket = nullptr;
  uint32_t allocated_slots : 15 = 0;
  uint32_t unprovisioned_slots : 15 = 0;
  // Set when the bucket has noticed that the span is full, and has removed it from the list of
  // active spans. The span is then on no list.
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

// The metadata of one partition page. The `SlotSpan` part is only valid in the entry of a span's
// first page. `page` lies in the padding of `SlotSpan`, so an entry is no larger than a `SlotSpan`.
struct PageEntry : SlotSpan {
  static PageEntry* Of(uintptr_t address, PoolHandle pool) {
    const uintptr_t first = RoundDown(address, kSuperPageSize) + PoolSpace::MetadataOffset(pool);
    return PointerTo<PageEntry>(first) + (address % kSuperPageSize >> PartitionPageShift());
  }

  SlotSpan* span() { return this - page.offset; }

  struct Page {
    // The number of partition pages from the span's first page to this page.
    //
    // Some direct maps have unused pages (padding) in front of their slot. In the metadata of the
    // first of these pages, this is the number of pages from there to the slot.
    uint8_t offset : 6;
    // Whether the page belongs to a span.
    uint8_t valid : 1;
    // Whether the page is the first page of the padding in front of a direct-mapped slot.
    uint8_t has_valid_span_after : 1;
  } page;
};
static_assert(sizeof(SlotSpan) == 32 && sizeof(PageEntry) == 32);

// All slot spans of a partition that have the same slot size.
struct Bucket {
  static constexpr int kReciprocalShift = 42;

  void Init(size_t size);

  // Returns true for the bucket of a direct map, and for the sentinel bucket, which is used for
  // requests that need a new direct map.
  bool is_direct_map() const { return system_pages_per_span == 0; }
  size_t SpanSize() const { return size_t{system_pages_per_span} << SystemPageShift(); }
  size_t SlotsPerSpan() const { return DivideBySlotSize(SpanSize()); }
  // Returns `bytes / slot_size` without a slow division. `bytes` is at most `kSuperPageSize`.
  size_t DivideBySlotSize(size_t bytes) const { return bytes * reciprocal >> kReciprocalShift; }

  // Removes full, empty and decommitted spans from `active_spans` until the first span of the list
  // can serve a request. Returns false if no span of the list can.
  bool SelectActiveSpan();
  // Returns a span that can serve a request, and makes it the first of `active_spans`. Returns null
  // if there is no such span and `flags` allow the request to fail. Sets `fresh` if the span's next
  // slot contains only zeros.
  SlotSpan* FindUsableSpan(Partition& partition, unsigned flags, bool& fresh);
  void PushActiveSpan(SlotSpan* span);

  // The active spans. Spans that have become full, empty or decommitted also stay on this list
  // until `SelectActiveSpan` removes them.
  SlotSpan* active_spans = SlotSpan::Sentinel();
  // The empty spans. Some of them may have been decommitted since they were put on this list.
  SlotSpan* empty_spans = nullptr;
  SlotSpan* decommitted_spans = nullptr;
  uint32_t slot_size = 0;
  uint32_t full_spans = 0;
  uint64_t reciprocal = 0;
  uint8_t system_pages_per_span = 0;
  // Whether each span has only one slot, and stores the size that was requested for this slot (see
  // `SlotSpan::raw_size`).
  bool has_raw_size = true;

 private:
  SlotSpan* ReuseEmptySpan(Partition& partition);
  SlotSpan* RecommitSpan(Partition& partition);
  SlotSpan* AllocNewSpan(Partition& partition, unsigned flags);
};

// The metadata of a direct map, which is the memory of a single large allocation. In the table of
// page entries, it begins at the entry of the allocation's first partition page. There it looks
// like the metadata of a slot span with one slot, so freeing and measuring the allocation need no
// special case.
struct DirectMapHeader {
  static DirectMapHeader& Of(SlotSpan* span) {
    return *PointerTo<DirectMapHeader>(AddressOf(span));
  }

  PageEntry span;
  PageEntry second_page;
  // `bucket.slot_size` is the number of bytes that are committed.
  Bucket bucket;
  DirectMapHeader* next;
  DirectMapHeader* previous;
  size_t reservation_size;
  // The number of unused bytes in front of the slot, which are needed to align the slot. The
  // inaccessible partition page at the start of the reservation isn't counted.
  size_t padding;
};

struct SlotBounds {
  uintptr_t start = 0;
  size_t size = 0;
};

// Returns the start and the size of the slot in `pool` that contains `address`. Returns zeros if
// `address` isn't in a slot span or a direct map.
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
