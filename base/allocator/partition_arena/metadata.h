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

// Options of a request. Without `kReturnNull`, the process ends when memory runs out.
enum AllocationFlags : unsigned {
  kOrDie = 0,
  kReturnNull = 1 << 0,
  kZeroFill = 1 << 1,
  // Makes a request return null if no committed slot span has room for it.
  kFastPathOnly = 1 << 5,
};

struct SuperPageHeader {
  Partition* partition;
  SuperPageHeader* next;
  // 1 for a super page with slot spans, 0 for a direct map.
  uint16_t super_page_count;
  // The number of slot spans in this super page that have at least one allocated slot.
  uint16_t non_empty_spans;
};

// A run of partition pages that is cut into slots of the same size. It is in one of four states:
//
//   active        some slots are allocated, others are free or unprovisioned
//   full          all slots are allocated
//   empty         no slot is allocated, but the pages are still committed. The span waits in the
//                 partition's ring of empty spans to be used again
//   decommitted   no slot is allocated, and the pages are decommitted
//
// The slots of a new span are unprovisioned, which means that they are on no freelist yet. When the
// freelist is empty, only as many slots as fit into the next system page are provisioned. So the
// kernel needn't provide memory for pages before they are used.
struct SlotSpan {
  constexpr SlotSpan() {}

  // Returns the sentinel, a span without slots in read-only memory. A bucket without active spans
  // points to the sentinel instead of null, so that an allocation needs one check less.
  static SlotSpan* Sentinel();
  // Returns the span of `address`, which must lie in a slot span or be the start of a direct-mapped
  // slot.
  static SlotSpan* Of(uintptr_t address, PoolHandle pool);

  void Init(Bucket* owner);

  uintptr_t Start(PoolHandle pool) const;
  SuperPageHeader& super_page() const {
    return *PointerTo<SuperPageHeader>(RoundDown(AddressOf(this), SystemPageSize()));
  }
  Partition& partition() const { return *super_page().partition; }

  bool is_empty() const { return !allocated_slots && freelist_head; }
  // The size of all provisioned slots, rounded up to whole system pages. The kernel may have
  // provided memory for these pages.
  size_t DirtySize() const;

  // The size that was requested for the span's only slot, plus `Partition::extras()`. It is stored
  // in the metadata entry of the span's second page, and only if `bucket->has_raw_size` is true.
  size_t raw_size() const {
    size_t size;
    memcpy(&size, SecondEntry(), sizeof(size));
    return size;
  }
  void set_raw_size(size_t size) { memcpy(SecondEntry(), &size, sizeof(size)); }
  // Returns `raw_size()` if the bucket `has_raw_size`, else the size of a slot.
  size_t UtilizedSlotSize() const;

  // Allocates the first slot of the freelist.
  uintptr_t PopFreeSlot(uintptr_t pool_mask);
  // Allocates the first unprovisioned slot. The slots after it that end in the same system page
  // become free: they are added to the freelist, which must have been empty.
  uintptr_t ProvisionAndAllocOne(PoolHandle pool);

  // Must be called after a free that left the span empty, or that made room in a span which was
  // marked full. If the span is a direct map, it no longer exists afterwards. In this case the
  // function releases the partition's lock for a while.
  void FreeSlowPath();
  // Takes the span out of the ring of empty spans. Then decommits the span, unless it contains
  // allocated slots again.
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
    // The distance, in entries, from the entry of the span's first page to this entry.
    //
    // Some direct maps begin with padding in front of the slot. Then the entry of the first page of
    // the padding holds the distance from there to the entry of the slot's first page.
    uint8_t offset : 6;
    // Whether the page belongs to a span.
    uint8_t valid : 1;
    // Whether the page is padding in front of a direct-mapped slot.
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

// The metadata of a direct map. It begins at the entry of the slot's first partition page, and
// looks like the metadata of a slot span with one slot. So freeing and measuring a slot need no
// special case for direct maps.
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
  // The number of bytes that are skipped between the first guard and the slot, to align the slot.
  size_t padding;
};

struct SlotBounds {
  uintptr_t start = 0;
  size_t size = 0;
};

// Returns the slot of `pool` that contains `address`, or zeros if no slot does.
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
