#ifndef BASE_ALLOCATOR_PARTITION_ARENA_FREE_SLOT_LINK_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_FREE_SLOT_LINK_H_

#include <stddef.h>
#include <stdint.h>

#include "base/allocator/partition_arena/layout.h"
#include "base/allocator/partition_arena/reports.h"

namespace partition_arena {

// The first 16 bytes of a free slot, which say where the next free slot is:
//
// - The first 8 bytes are the offset of the next free slot in the pool, as a big-endian number.
//   This isn't a valid address, so code that reads freed memory can't follow it by mistake. If code
//   writes beyond the end of the memory before this slot, it first changes the highest byte, which
//   makes the offset invalid.
// - The other 8 bytes are the bitwise complement of the first 8.
//
// If these bytes have been overwritten, reading the link ends the process with a report that names
// `slot_size`. The parameter `pool_mask` of the functions must be `PoolSpace::BaseMask` of the
// slot's pool.
class [[gnu::may_alias]] FreeSlotLink {
 public:
  static FreeSlotLink* At(uintptr_t slot) { return PointerTo<FreeSlotLink>(slot); }

  // Makes this link point to `next`, which may be null.
  void SetNext(const FreeSlotLink* next, uintptr_t pool_mask) {
    encoded_next_ = __builtin_bswap64(AddressOf(next) & ~pool_mask);
    shadow_ = ~encoded_next_;
  }

  // Returns the next slot in the freelist of a slot span. Ends the process if that slot isn't in
  // the same super page.
  FreeSlotLink* NextInSpan(uintptr_t pool_mask, size_t slot_size) const {
    return Next(pool_mask, /*shared_bits=*/-kSuperPageSize, slot_size);
  }
  // Returns the next slot in a list of a thread cache, which may be anywhere in the pool.
  FreeSlotLink* NextInPool(uintptr_t pool_mask, size_t slot_size) const {
    return Next(pool_mask, /*shared_bits=*/pool_mask, slot_size);
  }

  void Clear() { encoded_next_ = shadow_ = 0; }

 private:
  // Returns the next free slot, or null at the end of the list. Null is computed with a mask and
  // not with a branch, which the processor would often mispredict.
  FreeSlotLink* Next(uintptr_t pool_mask, uintptr_t shared_bits, size_t slot_size) const {
    const uintptr_t offset = __builtin_bswap64(encoded_next_);
    const uintptr_t next = (AddressOf(this) & pool_mask) ^ offset;
    const uintptr_t unless_last = -uintptr_t{offset != 0};
    const uintptr_t in_guard = offset % kSuperPageSize < PartitionPageSize();
    const uintptr_t astray = ((next ^ AddressOf(this)) & shared_bits) | in_guard;
    if ((shadow_ ^ ~encoded_next_) | (astray & unless_last)) [[unlikely]]
      ReportFreelistCorruption(slot_size, encoded_next_, shadow_);
    return At(next & unless_last);
  }

  uint64_t encoded_next_;
  uint64_t shadow_;
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_FREE_SLOT_LINK_H_
