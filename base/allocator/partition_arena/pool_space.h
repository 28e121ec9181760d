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
  kBrp,           // For partitions whose slots count references.
  kConfigurable,  // For a range that a program would bring along. None does.
};

// What the super pages of a pool are used for. Only who has reserved a super page writes its entry.
class ReservationOffsets {
 public:
  static constexpr uint16_t kNotReserved = 0xFFFF;
  static constexpr uint16_t kNormalBuckets = 0xFFFE;
  // Any other entry says how many super pages lower a direct map's reservation starts.

  constexpr ReservationOffsets() { entries_.fill(kNotReserved); }

  uint16_t& EntryOf(uintptr_t address) { return entries_[address % kPoolSize >> kSuperPageShift]; }

 private:
  std::array<uint16_t, kSuperPagesPerPool> entries_ = {};
};

// Where the pools lie. All slots of the heap are in them, so a few masks tell whether an address is
// the heap's, and where its metadata is: not beside the slots, where an overflow could reach it,
// but in a region of its own. All questions are free of locks, and may be asked before `Init`.
class PoolSpace {
 public:
  // Reserves 32 GiB for the regular and the BRP pool and 16 GiB for their metadata, or ends the
  // process. Only the first call does anything.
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
  // The bits that all addresses of the pool have in common.
  static uintptr_t BaseMask(PoolHandle pool) { return Of(pool).base_mask; }
  // From a super page to the system page with its metadata.
  static uintptr_t MetadataOffset(PoolHandle pool) { return Of(pool).metadata_offset; }
  static ReservationOffsets& Offsets(PoolHandle pool) {
    return offsets_[static_cast<size_t>(pool) - 1];
  }

  // Up to where no pool can lie.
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
