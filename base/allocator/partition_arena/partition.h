#ifndef BASE_ALLOCATOR_PARTITION_ARENA_PARTITION_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_PARTITION_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>

#include "base/allocator/partition_arena/metadata.h"
#include "base/allocator/partition_arena/partition_lock.h"
#include "base/allocator/partition_arena/pool_space.h"
#include "base/allocator/partition_arena/quarantine.h"
#include "base/allocator/partition_arena/reports.h"
#include "base/allocator/partition_arena/size_classes.h"

// The heap. A `Partition` serves requests of up to `kMaxBucketedSize` bytes from buckets of equal
// slots (size_classes.h, metadata.h) and larger ones from direct maps, all within pools that the
// process reserves once (pool_space.h). `malloc` and `new` come here through base/allocator/shim.
//
// This folder uses nothing but the C library, and of that nothing that allocates.
namespace partition_arena {

constexpr size_t kMaxEmptyRingSize = 1024;

struct PartitionConfig {
  // Serves small requests without a lock. The index, 0 to 3, is this partition's for good.
  bool thread_cache = false;
  int thread_cache_index = -1;
  // Slots count the `raw_ptr`s to them, in 8 bytes and these further ones at their end.
  bool brp = false;
  bool configurable_pool = false;
  uint32_t extra_in_slot_bytes = 0;

  SchedulerLoopQuarantineConfig first_quarantine;
  SchedulerLoopQuarantineConfig thread_quarantine;
  SchedulerLoopQuarantineConfig second_quarantine;

  // Clears freed slots that share their span with others.
  bool zero_on_free = false;
  // With both, `FreeWithSize` ends the process when the size doesn't fit the slot.
  bool use_free_size = false;
  bool strict_free_size_check = true;

  // How many empty spans keep their memory, and how many bytes they may always keep; beyond that,
  // an eighth of what is committed.
  size_t empty_ring_size = 16;
  size_t least_dirty_cap = 0;
};

// One independent heap, for any thread. It lives as long as the process.
//
// When memory runs out, or a size exceeds `kMaxDirectMappedSize`, the "Unchecked" functions answer
// null and change nothing; the others end the process with a report. So does a damaged freelist,
// and freeing the slot again that was the last to be freed in its span.
class Partition {
 public:
  explicit Partition(const PartitionConfig& config = {});
  Partition(const Partition&) = delete;
  ~Partition() = delete;

  // All memory is aligned to 16 bytes. A size of 0 counts as 1.
  void* Alloc(size_t size);
  void* AllocUnchecked(size_t size);
  void* AllocZeroed(size_t size);
  void* AllocZeroedUnchecked(size_t size);
  // `alignment` is a power of two up to `kMaxAlignment`. One above the partition page takes a
  // direct map, and so at least a super page of address space.
  void* AlignedAlloc(size_t alignment, size_t size);
  void* AlignedAllocUnchecked(size_t alignment, size_t size);
  // Like `realloc`: null allocates, and a size of 0 frees and answers null.
  void* Realloc(void* pointer, size_t new_size);
  void* ReallocUnchecked(void* pointer, size_t new_size);

  // These take null, or what any partition has allocated.
  static void Free(void* pointer);
  static void FreeWithSize(void* pointer, size_t size);
  static void FreeWithSizeAndAlignment(void* pointer, size_t, size_t) { Free(pointer); }
  static void FreeForRealloc(void* pointer) { Free(pointer); }
  static size_t UsableSize(const void* pointer);
  // The same for what this one has allocated.
  void FreeInPartition(void* pointer);

  // The size to ask for that wastes nothing.
  size_t UsableSizeForRequest(size_t size) const;

  // Gives the memory of empty spans back until they keep at most `target` bytes.
  void DecommitEmptySpans(size_t target = 0);

  // The slots that are allocated, cached by threads, or held back.
  size_t allocated_bytes() const { return allocated_bytes_.load(std::memory_order_relaxed); }
  size_t peak_allocated_bytes() const { return peak_bytes_.load(std::memory_order_relaxed); }
  // Spans and direct-mapped slots that have memory.
  size_t committed_bytes() const { return committed_bytes_; }
  // Address space.
  size_t super_page_bytes() const { return super_page_bytes_; }
  size_t direct_mapped_bytes() const { return direct_mapped_bytes_; }

  // Slots that were freed while references to them remained.
  struct HeldForReferences {
    std::atomic<uint64_t> bytes = 0;
    std::atomic<uint64_t> slots = 0;
    std::atomic<uint64_t> cumulative_bytes = 0;
    std::atomic<uint64_t> cumulative_slots = 0;
  };
  const HeldForReferences& held_for_references() const { return held_; }

  SchedulerLoopQuarantine& first_quarantine() { return quarantines_[0]; }
  SchedulerLoopQuarantine& second_quarantine() { return quarantines_[1]; }
  SchedulerLoopQuarantineStats& quarantine_stats() { return quarantine_stats_; }

  const PartitionConfig& config() const { return config_; }
  PoolHandle pool() const { return pool_; }
  // The bytes at the end of each slot that are the heap's.
  size_t extras() const { return extras_; }

  // Around a fork: takes every lock of the heap, so that the child finds nothing half done. The
  // parent releases them, the child resets them.
  static void LockAllForFork();
  static void UnlockAllAfterFork();
  static void ResetLocksAfterFork();

 private:
  friend struct Bucket;
  friend struct SlotSpan;
  friend class SchedulerLoopQuarantine;
  friend class SlotRefCount;
  friend class ThreadCache;

  using OutOfMemoryReport = void (*)(const PartitionUsage&, size_t);

  // partition.cc
  void Init();
  static void UnlockAll(void (PartitionLock::*unlock)());
  // With the lock held: returns if `flags` allow the request to fail.
  void FailRequest(unsigned flags, OutOfMemoryReport report, size_t size);

  // alloc_and_free.cc
  size_t RawSizeOf(size_t size) const;
  void* Allocate(unsigned flags, size_t size, size_t span_alignment);
  void* AllocateWithCache(unsigned flags, size_t raw_size, size_t span_alignment);
  void* AllocateUnderLock(unsigned flags, size_t raw_size, size_t span_alignment);
  void* HandOut(uintptr_t slot, const Bucket& bucket, size_t raw_size, bool clear);
  void* AllocateAligned(unsigned flags, size_t alignment, size_t size);
  void* Reallocate(unsigned flags, void* pointer, size_t new_size);
  bool TryResizeInPlace(SlotSpan* span, size_t new_size);
  void FreeSlot(uintptr_t slot, PageEntry* entry);
  void FreeUnreferenced(uintptr_t slot, SlotSpan* span);
  bool TryFreeToCache(uintptr_t slot);
  void FreeUnderLock(uintptr_t slot, SlotSpan* span);
  // These need the lock.
  uintptr_t AllocFromBucket(Bucket& bucket, unsigned flags, size_t raw_size, size_t span_alignment,
                            bool& fresh);
  uintptr_t AllocSlowPath(Bucket& bucket, unsigned flags, size_t raw_size, size_t span_alignment,
                          bool& fresh);
  void FreeToSpan(uintptr_t slot, SlotSpan* span);
  void AddAllocatedBytes(size_t size);
  void SubtractAllocatedBytes(size_t size);
  // Whether the metadata of `span` still names a partition.
  static bool CheckSpanIntegrity(const SlotSpan* span);

  // span_lifecycle.cc; with the lock held.
  void DecommitEmptySpansLocked(size_t target);

  // reservations.cc; with the lock held, which the functions for direct maps let go of for a while.
  bool AllocNewSuperPage(unsigned flags);
  SlotSpan* DirectMapAlloc(unsigned flags, size_t raw_size, size_t alignment);
  void DirectMapRelease(SlotSpan* span);
  bool TryResizeDirectMapInPlace(SlotSpan* span, size_t new_size);
  bool Commit(uintptr_t address, size_t length);
  // With or without.
  bool CommitMetadata(uintptr_t reservation);
  void ReleaseReservation(uintptr_t reservation, size_t size);
  // Without.
  bool CommitDirectMap(uintptr_t reservation, uintptr_t slot, size_t slot_size);

  // slot_ref_count.cc
  static void InitRefCount(uintptr_t slot, size_t slot_size);
  // The owner lets go. False if references keep the slot.
  bool ReleaseByOwner(uintptr_t slot, SlotSpan* span);
  [[noreturn]] void ReportDoubleFreeOrCorruption(uint32_t count, uintptr_t slot, SlotSpan* span);

  // Never changed after `Init`.
  const PartitionConfig config_;
  PoolHandle pool_ = PoolHandle::kNone;
  uintptr_t pool_mask_ = 0;
  size_t extras_ = 0;
  size_t least_size_ = 1;
  // The complement of `this`.
  uintptr_t integrity_word_ = 0;

  // Apart from what threads with a cache read all the time.
  alignas(64) PartitionLock lock_;
  // Changed under the lock, read without.
  std::atomic<size_t> allocated_bytes_ = 0;
  std::atomic<size_t> peak_bytes_ = 0;
  alignas(64) Bucket buckets_[kBucketCount + 1];

  std::atomic<size_t> committed_bytes_ = 0;
  std::atomic<size_t> super_page_bytes_ = 0;
  std::atomic<size_t> direct_mapped_bytes_ = 0;

  // Where the next super page would best lie, and what is left of the current one.
  uintptr_t next_super_page_ = 0;
  uintptr_t next_partition_page_ = 0;
  uintptr_t next_partition_page_end_ = 0;
  SuperPageHeader* first_super_page_ = nullptr;
  SuperPageHeader* current_super_page_ = nullptr;
  DirectMapHeader* direct_maps_ = nullptr;

  // The `DirtySize` of all empty spans.
  size_t dirty_empty_bytes_ = 0;
  size_t empty_ring_index_ = 0;
  SlotSpan* empty_ring_[kMaxEmptyRingSize] = {};

  HeldForReferences held_;
  PartitionLock thread_cache_creation_lock_;
  SchedulerLoopQuarantineStats quarantine_stats_ = {this};
  SchedulerLoopQuarantine quarantines_[2];

  // In the list of all partitions, the newest first.
  Partition* next_ = nullptr;
  Partition* previous_ = nullptr;
};

// A global partition that is made when it is first needed, which may be before any constructor.
class LazyPartition {
 public:
  // Only the first `config` counts.
  Partition& Get(const PartitionConfig& config) {
    Partition* const partition = GetIfMade();
    return partition ? *partition : Make(config);
  }
  Partition* GetIfMade() const { return partition_.load(std::memory_order_acquire); }

 private:
  [[gnu::cold]] Partition& Make(const PartitionConfig& config);

  std::atomic<Partition*> partition_ = nullptr;
  std::atomic_flag making_;
  alignas(Partition) unsigned char storage_[sizeof(Partition)] = {};
};

// Where the heap's own components allocate.
Partition& InternalPartition();

inline void Partition::AddAllocatedBytes(size_t size) {
  const size_t bytes = allocated_bytes() + size;
  allocated_bytes_.store(bytes, std::memory_order_relaxed);
  if (bytes > peak_allocated_bytes()) peak_bytes_.store(bytes, std::memory_order_relaxed);
}

inline void Partition::SubtractAllocatedBytes(size_t size) {
  allocated_bytes_.store(allocated_bytes() - size, std::memory_order_relaxed);
}

inline bool Partition::CheckSpanIntegrity(const SlotSpan* span) {
  const Partition& partition = span->partition();
  return partition.integrity_word_ == ~AddressOf(&partition);
}

inline size_t Partition::RawSizeOf(size_t size) const {
  size_t raw_size;
  Require(!__builtin_add_overflow(size < least_size_ ? least_size_ : size, extras_, &raw_size));
  return raw_size;
}

[[gnu::always_inline]] inline uintptr_t Partition::AllocFromBucket(Bucket& bucket, unsigned flags,
                                                                   size_t raw_size,
                                                                   size_t span_alignment,
                                                                   bool& fresh) {
  SlotSpan* const span = bucket.active_spans;
  if (!span->freelist_head) [[unlikely]]
    return AllocSlowPath(bucket, flags, raw_size, span_alignment, fresh);
  Require(CheckSpanIntegrity(span));
  AddAllocatedBytes(bucket.slot_size);
  return span->PopFreeSlot(pool_mask_);
}

[[gnu::always_inline]] inline void Partition::FreeToSpan(uintptr_t slot, SlotSpan* span) {
  const size_t slot_size = span->bucket->slot_size;
  FreeSlotLink* const link = FreeSlotLink::At(slot);
  FreeSlotLink* const head = span->freelist_head;
  if (link == head) [[unlikely]]
    ReportDoubleFree(slot_size, 0);
  const uintptr_t outside_pool =
      (AddressOf(head) ^ slot) & pool_mask_ & -uintptr_t{head != nullptr};
  if (span->allocated_slots == 0 || outside_pool) [[unlikely]]
    ReportUnspecifiedCorruption(slot_size);

  SubtractAllocatedBytes(slot_size);
  link->SetNext(head, pool_mask_);
  span->freelist_head = link;
  span->freelist_is_sorted = false;
  if (--span->allocated_slots == 0 || span->marked_full) [[unlikely]]
    span->FreeSlowPath();
}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_PARTITION_H_
