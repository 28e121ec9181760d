#include "base/allocator/partition_arena/pool_space.h"

#include "base/allocator/partition_arena/pages.h"
#include "base/allocator/partition_arena/partition_lock.h"
#include "base/allocator/partition_arena/pointer_checks.h"
#include "base/allocator/partition_arena/pool_manager.h"
#include "base/allocator/partition_arena/reports.h"

namespace partition_arena {
namespace {

static_assert(kPoolSize == uintptr_t{1} << 34, "IsInBrpPool knows this size.");

constinit PartitionLock g_init_lock;

uintptr_t ReserveOrDie(size_t length, size_t alignment) {
  const uintptr_t start = ReservePagesAligned(length, alignment, PageAccess::kNone);
  if (!start) ReportPoolReservationFailure(LastMappingError());
  return start;
}

}  // namespace

constinit uintptr_t g_brp_pool_base = ~uintptr_t{0};
constinit ReservationOffsets PoolSpace::offsets_[3];

void PoolSpace::Init() {
  // This first check takes no lock: in the child of a fork, `g_init_lock` may be held by a thread
  // that exists only in the parent.
  if (Of(PoolHandle::kRegular).base.load(std::memory_order_acquire) != kUnset) return;
  const ScopedLock hold(g_init_lock);
  if (IsAvailable(PoolHandle::kRegular)) return;

  ReserveLowAddressSpace();
  const uintptr_t regular = ReserveOrDie(2 * kPoolSize, 2 * kPoolSize);
  const uintptr_t brp = regular + kPoolSize;
  PoolManager::Add(PoolHandle::kRegular, regular, kPoolSize);
  PoolManager::Add(PoolHandle::kBrp, brp, kPoolSize);

  // This region contains the metadata of both pools. In each 2 MiB of it, the second system page is
  // the metadata of a super page in the regular pool, and the fourth system page is that of a super
  // page in the BRP pool. The pages around them are inaccessible.
  const uintptr_t metadata = ReserveOrDie(kPoolSize, SystemPageSize());
  Of(PoolHandle::kRegular).metadata_offset = metadata - regular + SystemPageSize();
  Of(PoolHandle::kBrp).metadata_offset = metadata - brp + 3 * SystemPageSize();
  Of(PoolHandle::kConfigurable).metadata_offset = SystemPageSize();

  __atomic_store_n(&g_brp_pool_base, brp, __ATOMIC_RELAXED);
  Of(PoolHandle::kBrp).base = brp;
  Of(PoolHandle::kRegular).base = regular;
}

// Sets the watermark, above which all pools must lie. Doesn't have to reserve the addresses below,
// because the kernel never chooses them by itself.
void PoolSpace::ReserveLowAddressSpace() { low_address_watermark_ = 0x100100000; }

}  // namespace partition_arena
