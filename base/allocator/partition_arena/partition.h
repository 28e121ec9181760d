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

// The heap. In the installed programs, `malloc` and `new` call it by way of base/allocator/shim.
//
// A `Partition` is one independent heap. It takes address space from a pool and divides it like
// this:
//
//   pool         | super page | super page | direct map                 | super page | unused ... |
//   super page   | guard | slot span | slot span | slot span | unused ...                 | guard |
//   slot span    | slot | slot | slot | slot | slot | slot |
//
//   pool         16 GiB of address space that the process reserves once (pool_space.h)
//   super page   2 MiB of a pool. A partition reserves one after the other, and keeps them for ever
//   guard        pages at both ends of a super page that nobody can read or write
//   slot span    a few pages that are cut into slots of one size (`SlotSpan` in metadata.h)
//   slot         the memory of one allocation, of up to 960 KiB
//   bucket       all slot spans of a partition with the same slot size (`Bucket` in metadata.h)
//   direct map   one or more super pages for a single allocation of more than 960 KiB. They return
//                to the pool when the allocation is freed
//
// Address space that is only reserved can't be accessed. To commit pages means to make them usable.
// To decommit them means to give their memory back to the kernel while the addresses stay reserved.
//
// The code in this folder must not call `malloc`, which may be its own caller. So it includes
// nothing from other folders, and avoids functions of the C library that allocate.
namespace partition_arena {

// The largest `PartitionConfig::empty_ring_size`.
constexpr size_t kMaxEmptyRingSize = 1024;

struct PartitionConfig {
  // Gives each thread a `ThreadCache`, which serves small requests without a lock.
  // `thread_cache_index` is a number from 0 to 3, which no two partitions of a process may ever
  // share.
  bool thread_cache = false;
  int thread_cache_index = -1;
  // Counts the `raw_ptr`s that point to each slot, so that a freed slot isn't reused before the
  // last of them is gone. The count takes 8 bytes at the end of each slot.
  bool brp = false;
  // Takes address space from the pool `PoolHandle::kConfigurable` if the process has that pool.
  bool configurable_pool = false;
  // The number of bytes that the heap keeps for itself at the end of each slot, in addition to the
  // reference count. Has no effect without `brp`.
  uint32_t extra_in_slot_bytes = 0;

  // The settings of the partition's two quarantines, and of the quarantine in each thread cache. A
  // quarantine holds freed slots back for a while before they can be allocated again
  // (quarantine.h).
  SchedulerLoopQuarantineConfig first_quarantine;
  SchedulerLoopQuarantineConfig thread_quarantine;
  SchedulerLoopQuarantineConfig second_quarantine;

  // Overwrites a freed slot with zeros, unless it is the only slot of its span.
  bool zero_on_free = false;
  // If `use_free_size` and `strict_free_size_check` are true, `FreeWithSize(pointer, size)` ends
  // the process unless the slot at `pointer` has the size that a request for `size` bytes would
  // get.
  bool use_free_size = false;
  bool strict_free_size_check = true;

  // The number of empty slot spans that keep their memory, so that they can be reused without a
  // call to the kernel. When one more span becomes empty, the heap gives the memory of the oldest
  // one back to the kernel.
  size_t empty_ring_size = 16;
  // Limits the memory that empty spans keep. The limit is this number of bytes, or an eighth of the
  // partition's committed memory if that is more. When it is exceeded, the heap gives the memory of
  // the oldest spans back to the kernel.
  size_t least_dirty_cap = 0;
};

// One independent heap. Any thread may use it. A partition is never destroyed.
//
// When memory runs out, or a size exceeds `kMaxDirectMappedSize`, the functions with "Unchecked" in
// their name return null and change nothing. The others end the process with a report (reports.h).
//
// The process also ends when the heap notices that a freelist has been overwritten, or that the
// slot which was freed last in its span is freed a second time.
class Partition {
 public:
  explicit Partition(const PartitionConfig& config = {});
  Partition(const Partition&) = delete;
  ~Partition() = delete;

  // The returned memory is aligned to 16 bytes. A size of 0 counts as 1.
  void* Alloc(size_t size);
  void* AllocUnchecked(size_t size);
  void* AllocZeroed(size_t size);
  void* AllocZeroedUnchecked(size_t size);
  // `alignment` is a power of two up to `kMaxAlignment`. An alignment above `PartitionPageSize()`
  // needs a direct map, which takes at least 2 MiB of address space.
  void* AlignedAlloc(size_t alignment, size_t size);
  void* AlignedAllocUnchecked(size_t alignment, size_t size);
  // Behaves like `realloc`: if `pointer` is null, allocates. If `new_size` is 0, frees `pointer`
  // and returns null.
  void* Realloc(void* pointer, size_t new_size);
  void* ReallocUnchecked(void* pointer, size_t new_size);

  // `pointer` is null or was allocated by any partition.
  static void Free(void* pointer);
  static void FreeWithSize(void* pointer, size_t size);
  static void FreeWithSizeAndAlignment(void* pointer, size_t, size_t) { Free(pointer); }
  static void FreeForRealloc(void* pointer) { Free(pointer); }
  static size_t UsableSize(const void* pointer);
  // Frees `pointer` like `Free`, but ends the process if `pointer` doesn't lie in the pool of this
  // partition.
  void FreeInPartition(void* pointer);

  // Returns the largest size that fits into the slot which `Alloc(size)` would return.
  size_t UsableSizeForRequest(size_t size) const;

  // Gives the memory of empty slot spans back to the kernel, the oldest first, until the remaining
  // ones hold at most `target` bytes.
  void DecommitEmptySpans(size_t target = 0);

  // The total size of all slots that are in use. Freed slots also count until they can be reused:
  // those in a thread cache or in quarantine, and those to which a `raw_ptr` still points.
  size_t allocated_bytes() const { return allocated_bytes_.load(std::memory_order_relaxed); }
  size_t peak_allocated_bytes() const { return peak_bytes_.load(std::memory_order_relaxed); }
  // The total size of all slot spans and direct-mapped slots that are committed.
  size_t committed_bytes() const { return committed_bytes_; }
  // The address space that is reserved for slot spans, and for direct maps.
  size_t super_page_bytes() const { return super_page_bytes_; }
  size_t direct_mapped_bytes() const { return direct_mapped_bytes_; }

  // Counts the slots that have been freed, but can't be reused because a `raw_ptr` still points to
  // them. The cumulative numbers never decrease.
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
  // The number of bytes that the heap keeps for itself at the end of each slot.
  size_t extras() const { return extras_; }

  // `LockAllForFork` acquires the locks of the heap before a fork. Otherwise the child could
  // inherit a lock that another thread holds, or data that another thread is just changing. After
  // the fork, the parent calls `UnlockAllAfterFork` and the child `ResetLocksAfterFork`.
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

  // Defined in partition.cc:
  void Init();
  static void UnlockAll(void (PartitionLock::*unlock)());
  // Ends the process with `report`, unless `flags` allow the request to fail. The caller must hold
  // `lock_`.
  void FailRequest(unsigned flags, OutOfMemoryReport report, size_t size);

  // Defined in alloc_and_free.cc:
  //
  // Returns the raw size of a request: `size` plus the bytes that the heap keeps at the end of the
  // slot.
  size_t RawSizeOf(size_t size) const;
  void* Allocate(unsigned flags, size_t size, size_t span_alignment);
  void* AllocateWithCache(unsigned flags, size_t raw_size, size_t span_alignment);
  void* AllocateUnderLock(unsigned flags, size_t raw_size, size_t span_alignment);
  void* HandOut(uintptr_t slot, const Bucket& bucket, size_t raw_size, bool clear);
  void* AllocateAligned(unsigned flags, size_t alignment, size_t size);
  void* Reallocate(unsigned flags, void* pointer, size_t new_size);
  bool TryResizeInPlace(SlotSpan* span, size_t new_size);
  void FreeSlot(uintptr_t slot, PageEntry* entry);
  // Frees a slot to which no `raw_ptr` points.
  void FreeUnreferenced(uintptr_t slot, SlotSpan* span);
  bool TryFreeToCache(uintptr_t slot);
  void FreeUnderLock(uintptr_t slot, SlotSpan* span);
  // The caller must hold `lock_` for the next five functions. `AllocFromBucket` and `AllocSlowPath`
  // return 0 if there is no memory and `flags` allow the request to fail. They set `fresh` if the
  // slot comes straight from the kernel, and so contains only zeros.
  uintptr_t AllocFromBucket(Bucket& bucket, unsigned flags, size_t raw_size, size_t span_alignment,
                            bool& fresh);
  uintptr_t AllocSlowPath(Bucket& bucket, unsigned flags, size_t raw_size, size_t span_alignment,
                          bool& fresh);
  void FreeToSpan(uintptr_t slot, SlotSpan* span);
  void AddAllocatedBytes(size_t size);
  void SubtractAllocatedBytes(size_t size);
  // Returns whether the metadata of `span` leads to a partition. If it doesn't, the metadata has
  // been overwritten. The caller needn't hold `lock_`.
  static bool CheckSpanIntegrity(const SlotSpan* span);

  // Defined in span_lifecycle.cc. The caller must hold `lock_`.
  void DecommitEmptySpansLocked(size_t target);

  // Defined in reservations.cc. The caller must hold `lock_`. `DirectMapAlloc` and
  // `DirectMapRelease` release the lock while they call the kernel, and acquire it again before
  // they return.
  bool AllocNewSuperPage(unsigned flags);
  SlotSpan* DirectMapAlloc(unsigned flags, size_t raw_size, size_t alignment);
  void DirectMapRelease(SlotSpan* span);
  bool TryResizeDirectMapInPlace(SlotSpan* span, size_t new_size);
  bool Commit(uintptr_t address, size_t length);
  // The caller may or may not hold `lock_` for the next two functions.
  bool CommitMetadata(uintptr_t reservation);
  void ReleaseReservation(uintptr_t reservation, size_t size);
  // The caller must not hold `lock_`.
  bool CommitDirectMap(uintptr_t reservation, uintptr_t slot, size_t slot_size);

  // Defined in slot_ref_count.cc:
  static void InitRefCount(uintptr_t slot, size_t slot_size);
  // Called when the program frees a slot. Returns false if a `raw_ptr` still points to the slot,
  // which therefore can't be reused yet.
  bool ReleaseByOwner(uintptr_t slot, SlotSpan* span);
  [[noreturn]] void ReportDoubleFreeOrCorruption(uint32_t count, uintptr_t slot, SlotSpan* span);

  // These members don't change after `Init`.
  const PartitionConfig config_;
  PoolHandle pool_ = PoolHandle::kNone;
  uintptr_t pool_mask_ = 0;
  size_t extras_ = 0;
  // The smallest size that the partition allocates. Smaller requests are rounded up.
  size_t least_size_ = 1;
  // The bitwise complement of `this`. `CheckSpanIntegrity` uses it to check that an address is that
  // of a partition.
  uintptr_t integrity_word_ = 0;

  // The lock begins a new cache line. Threads with a cache read the members above for every
  // request, and would be slowed down if other threads kept changing the same cache line.
  alignas(64) PartitionLock lock_;
  // These two counters are only changed with `lock_` held, but are read without it.
  std::atomic<size_t> allocated_bytes_ = 0;
  std::atomic<size_t> peak_bytes_ = 0;
  alignas(64) Bucket buckets_[kBucketCount + 1];

  std::atomic<size_t> committed_bytes_ = 0;
  std::atomic<size_t> super_page_bytes_ = 0;
  std::atomic<size_t> direct_mapped_bytes_ = 0;

  // The address at which the next super page is placed, if nothing else is there.
  uintptr_t next_super_page_ = 0;
  // The unused part of the current super page, where the next slot span begins.
  uintptr_t next_partition_page_ = 0;
  uintptr_t next_partition_page_end_ = 0;
  SuperPageHeader* first_super_page_ = nullptr;
  SuperPageHeader* current_super_page_ = nullptr;
  DirectMapHeader* direct_maps_ = nullptr;

  // The memory that the empty spans hold: the sum of their `SlotSpan::DirtySize`.
  size_t dirty_empty_bytes_ = 0;
  // A ring buffer of the spans that became empty last. They keep their memory, and some may be in
  // use again. The next span that becomes empty takes the place of the oldest one, at
  // `empty_ring_index_`. If the oldest one is still empty, its memory is given back to the kernel.
  size_t empty_ring_index_ = 0;
  SlotSpan* empty_ring_[kMaxEmptyRingSize] = {};

  HeldForReferences held_;
  PartitionLock thread_cache_creation_lock_;
  SchedulerLoopQuarantineStats quarantine_stats_ = {this};
  SchedulerLoopQuarantine quarantines_[2];

  // The neighbours in the list of all partitions, which begins with the newest.
  Partition* next_ = nullptr;
  Partition* previous_ = nullptr;
};

// A global partition that is created when it is first used. That may be before the constructor of
// any global object runs.
class LazyPartition {
 public:
  // Returns the partition. The first call creates it with `config`; later calls ignore `config`.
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

// The partition in which the heap allocates memory for its own data.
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
