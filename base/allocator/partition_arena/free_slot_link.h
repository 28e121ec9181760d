#ifndef BASE_ALLOCATOR_PARTITION_ARENA_FREE_SLOT_LINK_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_FREE_SLOT_LINK_H_

#include <stddef.h>
#include <stdint.h>

#include "base/allocator/partition_arena/layout.h"
#include "base/allocator/partition_arena/reports.h"

namespace partition_arena {

// The first 16 bytes of a free slot, which lead to the next one. The link is an offset in the pool
// with its bytes reversed, so that it is no address to whoever reads freed memory, and a partial
// overwrite can't point it somewhere nearby. Its complement follows. A link that has been written
// over ends the process with a report that names `slot_size`.
//
// `pool_mask` is the pool's `PoolSpace::BaseMask`.
class [[gnu::may_alias]] FreeSlotLink {
 public:
  static FreeSlotLink* At(uintptr_t slot) { return PointerTo<FreeSlotLink>(slot); }

  // `next` may be null.
  void SetNext(const FreeSlotLink* next, uintptr_t pool_mask) {
    encoded_next_ = __builtin_bswap64(AddressOf(next) & ~pool_mask);
    shadow_ = ~encoded_next_;
  }

  // For the list of a slot span, which stays within one super page.
  FreeSlotLink* NextInSpan(uintptr_t pool_mask, size_t slot_size) const {
    FreeSlotLink* const next = NextInPool(pool_mask, slot_size);
    if (next && (AddressOf(next) ^ AddressOf(this)) >= kSuperPageSize) [[unlikely]]
      ReportFreelistCorruption(slot_size, encoded_next_, shadow_);
    return next;
  }

  // For the lists of a thread cache.
  FreeSlotLink* NextInPool(uintptr_t pool_mask, size_t slot_size) const {
    const uintptr_t offset = __builtin_bswap64(encoded_next_);
    const bool in_guard = offset && offset % kSuperPageSize < PartitionPageSize();
    if (shadow_ != ~encoded_next_ || (offset & pool_mask) || in_guard) [[unlikely]]
      ReportFreelistCorruption(slot_size, encoded_next_, shadow_);
    return offset ? At((AddressOf(this) & pool_mask) | offset) : nullptr;
  }

  void Clear() { encoded_next_ = shadow_ = 0; }

 private:
  uint64_t encoded_next_;
  uint64_t shadow_;
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_FREE_SLOT_LINK_H_
