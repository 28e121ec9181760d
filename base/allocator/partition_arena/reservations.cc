// How a partition gets more memory: new slot spans from its current super page, new super pages,
// and direct maps. Memory is committed before any metadata describes it, so that the metadata stays
// correct if a request fails.

#include <new>

#include "base/allocator/partition_arena/pages.h"
#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/partition_arena/pool_manager.h"

namespace partition_arena {
namespace {

constexpr size_t kMaxSlotsPerSpan = 4096;

bool TryCommit(uintptr_t address, size_t length) {
  return TryRecommitPages(address, length, PageAccess::kReadWrite, KeepAccess::kNo);
}

// Returns the size of the address space that a slot of `size` bytes needs, with an inaccessible
// partition page before and after the slot.
size_t ReservationSizeFor(size_t size) {
  return RoundUp(size + 2 * PartitionPageSize(), kSuperPageSize);
}

SuperPageHeader& HeaderOf(uintptr_t super_page, PoolHandle pool) {
  return *PointerTo<SuperPageHeader>(super_page + PoolSpace::MetadataOffset(pool));
}

// Writes the metadata of a direct map, which looks like that of a slot span with one free slot. The
// memory of `slot` must already be committed.
DirectMapHeader& DescribeDirectMap(Partition& partition, uintptr_t slot, size_t slot_size,
                                   size_t reservation_size) {
  const PoolHandle pool = partition.pool();
  const uintptr_t reservation = RoundDown(slot, kSuperPageSize);
  for (size_t i = 0; i < reservation_size / kSuperPageSize; ++i)
    PoolSpace::Offsets(pool).EntryOf(reservation + i * kSuperPageSize) = static_cast<uint16_t>(i);
  HeaderOf(reservation, pool).partition = &partition;

  PageEntry* const first = PageEntry::Of(reservation + PartitionPageSize(), pool);
  PageEntry* const entry = PageEntry::Of(slot, pool);
  if (entry != first) {
    Require(!first->page.valid);
    first->page = {.offset = static_cast<uint8_t>(entry - first), .has_valid_span_after = true};
  }

  DirectMapHeader& header = *new (entry) DirectMapHeader{};
  header.span.page.valid = true;
  header.second_page.page.offset = 1;
  header.bucket.slot_size = static_cast<uint32_t>(slot_size);
  header.reservation_size = reservation_size;
  header.padding = slot - reservation - PartitionPageSize();
  header.span.Init(&header.bucket);
  header.span.freelist_head = FreeSlotLink::At(slot);
  header.span.freelist_head->SetNext(nullptr, PoolSpace::BaseMask(pool));
  return header;
}

}  // namespace

bool Partition::Commit(uintptr_t address, size_t length) {
  if (TryCommit(address, length)) return true;
  DecommitEmptySpansLocked(0);
  return TryCommit(address, length);
}

bool Partition::CommitMetadata(uintptr_t reservation) {
  const uintptr_t ref_counts = reservation + 2 * SystemPageSize();
  return TryCommit(reservation + PoolSpace::MetadataOffset(pool_), SystemPageSize()) &&
         (!config_.brp || TryCommit(ref_counts, SystemPageSize()));
}

void Partition::ReleaseReservation(uintptr_t reservation, size_t size) {
  for (size_t offset = 0; offset < size; offset += kSuperPageSize)
    PoolSpace::Offsets(pool_).EntryOf(reservation + offset) = ReservationOffsets::kNotReserved;
  // The next partition that reserves these super pages expects their metadata to be all zeros.
  DiscardPages(reservation + PoolSpace::MetadataOffset(pool_), SystemPageSize());
  PoolManager::Release(pool_, reservation, size);
}

bool Partition::AllocNewSuperPage(unsigned flags) {
  const uintptr_t start = PoolManager::Reserve(pool_, next_super_page_, kSuperPageSize);
  if (!start) {
    FailRequest(flags, ReportMappingFailure, kSuperPageSize);
    return false;
  }
  if (!CommitMetadata(start)) {
    ReleaseReservation(start, kSuperPageSize);
    FailRequest(flags, ReportCommitFailure, SystemPageSize());
    return false;
  }

  PoolSpace::Offsets(pool_).EntryOf(start) = ReservationOffsets::kNormalBuckets;
  super_page_bytes_ += kSuperPageSize;
  next_super_page_ = start + kSuperPageSize;
  next_partition_page_ = start + PartitionPageSize();
  next_partition_page_end_ = next_super_page_ - PartitionPageSize();

  SuperPageHeader& header = HeaderOf(start, pool_);
  header = {.partition = this, .super_page_count = 1};
  (current_super_page_ ? current_super_page_->next : first_super_page_) = &header;
  current_super_page_ = &header;
  return true;
}

SlotSpan* Bucket::AllocNewSpan(Partition& partition, unsigned flags) {
  Require(SlotsPerSpan() <= kMaxSlotsPerSpan);
  const size_t reserved_size = RoundUp(SpanSize(), PartitionPageSize());
  const auto room = [&] {
    return partition.next_partition_page_end_ - partition.next_partition_page_;
  };
  if (room() < reserved_size && !partition.AllocNewSuperPage(flags)) return nullptr;
  Require(room() >= reserved_size);

  // Commits whole partition pages, even if the span doesn't use the last system pages. If these
  // stayed inaccessible, they would cost two more mappings for each span, and the kernel limits the
  // number of mappings of a process.
  const uintptr_t start = partition.next_partition_page_;
  if (!partition.Commit(start, reserved_size)) {
    if (flags & kReturnNull) return nullptr;
    [[maybe_unused]] const DebugKeyValue records[] = {
        {"slotsize", slot_size}, {"spansize", reserved_size}, {"spancmt", SpanSize()}};
    partition.FailRequest(flags, ReportCommitFailure, SpanSize());
  }
  partition.next_partition_page_ += reserved_size;
  partition.committed_bytes_ += SpanSize();

  PageEntry* const span = PageEntry::Of(start, partition.pool_);
  for (uint8_t i = 0; i < reserved_size >> PartitionPageShift(); ++i)
    span[i].page = {.offset = i, .valid = true};
  span->Init(this);
  span->unprovisioned_slots = SlotsPerSpan();
  return span;
}

bool Partition::CommitDirectMap(uintptr_t reservation, uintptr_t slot, size_t slot_size) {
  const auto commit = [&] { return CommitMetadata(reservation) && TryCommit(slot, slot_size); };
  if (commit()) return true;
  DecommitEmptySpans();
  return commit();
}

SlotSpan* Partition::DirectMapAlloc(unsigned flags, size_t raw_size, size_t alignment) {
  if (flags & kFastPathOnly) return nullptr;
  if (raw_size > kMaxDirectMappedSize) {
    FailRequest(
        flags, [](const PartitionUsage&, size_t size) { ReportExcessiveSize(size); }, raw_size);
    return nullptr;
  }
  const size_t reservation_size = ReservationSizeFor(raw_size + alignment - PartitionPageSize());
  const size_t slot_size = RoundUp(raw_size, SystemPageSize());

  uintptr_t reservation = 0;
  DirectMapHeader* header = nullptr;
  {
    // Releases the lock, so that other threads can allocate while the kernel works.
    const ScopedUnlock unlock(lock_);
    reservation = PoolManager::Reserve(pool_, 0, reservation_size);
    if (reservation && CommitDirectMap(reservation, reservation + alignment, slot_size)) {
      header = &DescribeDirectMap(*this, reservation + alignment, slot_size, reservation_size);
    } else if (reservation) {
      ReleaseReservation(reservation, reservation_size);
    }
  }
  if (!header) {
    FailRequest(flags, reservation ? ReportCommitFailure : ReportMappingFailure,
                reservation ? slot_size : reservation_size);
    return nullptr;
  }

  direct_mapped_bytes_ += reservation_size;
  committed_bytes_ += slot_size;
  header->next = direct_maps_;
  if (direct_maps_) direct_maps_->previous = header;
  direct_maps_ = header;
  return &header->span;
}

void Partition::DirectMapRelease(SlotSpan* span) {
  const DirectMapHeader& header = DirectMapHeader::Of(span);
  (header.previous ? header.previous->next : direct_maps_) = header.next;
  if (header.next) header.next->previous = header.previous;
  committed_bytes_ -= header.bucket.slot_size;
  direct_mapped_bytes_ -= header.reservation_size;

  const ScopedUnlock unlock(lock_);
  ReleaseReservation(RoundDown(span->Start(pool_), kSuperPageSize), header.reservation_size);
}

bool Partition::TryResizeDirectMapInPlace(SlotSpan* span, size_t new_size) {
  DirectMapHeader& header = DirectMapHeader::Of(span);
  const size_t raw_size = RawSizeOf(new_size);
  const size_t old_slot_size = header.bucket.slot_size;
  const size_t new_slot_size = RoundUp(raw_size, SystemPageSize());
  const bool fits = ReservationSizeFor(new_slot_size + header.padding) <= header.reservation_size;
  const bool wastes = ReservationSizeFor(raw_size) * 5 < header.reservation_size * 4;
  if (!fits || wastes || new_slot_size <= kMaxBucketedSize) return false;

  const uintptr_t slot = span->Start(pool_);
  if (new_slot_size < old_slot_size) {
    // `SetPagesAccess` could make the pages inaccessible too, but it would end the process if the
    // kernel allows no further mapping. `DiscardPages` works even then.
    DiscardPages(slot + new_slot_size, old_slot_size - new_slot_size);
  } else if (!Commit(slot + old_slot_size, new_slot_size - old_slot_size)) {
    return false;
  }
  committed_bytes_ += new_slot_size - old_slot_size;
  SubtractAllocatedBytes(old_slot_size);
  AddAllocatedBytes(new_slot_size);
  header.bucket.slot_size = static_cast<uint32_t>(new_slot_size);
  span->set_raw_size(raw_size);
  return true;
}

}  // namespace partition_arena
