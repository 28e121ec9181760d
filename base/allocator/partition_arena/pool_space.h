#ifndef BASE_ALLOCATOR_PARTITION_ARENA_POOL_SPACE_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_POOL_SPACE_H_

#include <stddef.h>
#include <stdint.h>

#include <array>
#include <atomic>

#include "base/allocator/partition_arena/layout.h"

namespace partition_arena {

enum class PoolHandle : uint32_t {
  kNone,
  kRegular,
  kBrp,           // For partitions that count the `raw_ptr`s to their slots.
  kConfigurable,  // For an address range that the program provides. No program does.
};

// Records for each super page of a pool what it is used for. Only the thread that has reserved a
// super page writes its entry.
class ReservationOffsets {
 public:
  static constexpr uint16_t kNotReserved = 0xFFFF;
  static constexpr uint16_t kNormalBuckets = 0xFFFE;
  // Any other value means that the super page belongs to a direct map, which is a single large
  // allocation. The value is the number of super pages from the start of the direct map to this
  // one.

  constexpr ReservationOffsets() { entries_.fill(kNotReserved); }

  uint16_t& EntryOf(uintptr_t address) { return entries_[address % kPoolSize >> kSuperPageShift]; }

 private:
  std::array<uint16_t, kSuperPagesPerPool> entries_ = {};
};

// The addresses of the pools. Every slot lies in a pool, so the upper bits of an address tell
// whether it belongs to the heap, and where its metadata is. The metadata has an address range of
// its own, where code that writes beyond the end of a slot can't reach it.
//
// All functions except `Init` take no lock, and may be called before `Init`.
class PoolSpace {
 public:
  // Reserves 32 GiB of address space for the regular pool and the BRP pool, and 16 GiB for their
  // metadata. Ends the process if that fails. Only the first call has an effect.
  static void Init();

  static bool IsInCorePools(uintptr_t address) {
    return RoundDown(address, 2 * kPoolSize) == Base(PoolHandle::kRegular);
  }
  static bool IsOwned(uintptr_t address) { return HandleOf(address) != PoolHandle::kNone; }
  static PoolHandle HandleOf(uintptr_t address) {
    if (IsInCorePools(address)) [[likely]]
      return address & kPoolSize ? PoolHandle::kBrp : PoolHandle::kRegular;
    return (address & BaseMask(PoolHandle::kConfigurable)) == Base(PoolHandle::kConfigurable)
               ? PoolHandle::kConfigurable
               : PoolHandle::kNone;
  }

  static bool IsAvailable(PoolHandle pool) { return Base(pool) != kUnset; }
  static uintptr_t Base(PoolHandle pool) { return Of(pool).base.load(std::memory_order_relaxed); }
  // Returns a mask of the upper address bits, which are the same in the whole pool.
  static uintptr_t BaseMask(PoolHandle pool) { return Of(pool).base_mask; }
  // Returns the distance from the start of a super page to the system page with its metadata.
  static uintptr_t MetadataOffset(PoolHandle pool) { return Of(pool).metadata_offset; }
  static ReservationOffsets& Offsets(PoolHandle pool) {
    return offsets_[static_cast<size_t>(pool) - 1];
  }

  // All pools lie above this address.
  static uintptr_t low_address_watermark() { return low_address_watermark_; }

 private:
  static constexpr uintptr_t kUnset = ~uintptr_t{0};

  struct Pool {
    std::atomic<uintptr_t> base;
    const uintptr_t base_mask;
    uintptr_t metadata_offset;
  };

  static Pool& Of(PoolHandle pool) { return pools_[static_cast<size_t>(pool)]; }
  static void ReserveLowAddressSpace();

  static inline constinit Pool pools_[] = {
      {kUnset, 0, 0}, {kUnset, -kPoolSize, 0}, {kUnset, -kPoolSize, 0}, {kUnset, 0, 0}};
  static constinit ReservationOffsets offsets_[3];
  static inline constinit uintptr_t low_address_watermark_ = 0;
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_POOL_SPACE_H_
