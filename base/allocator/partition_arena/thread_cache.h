#ifndef BASE_ALLOCATOR_PARTITION_ARENA_THREAD_CACHE_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_THREAD_CACHE_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>
#include <sys/types.h>

#include "base/allocator/partition_arena/free_slot_link.h"
#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/partition_arena/quarantine.h"

namespace partition_arena {

// Free slots of up to 512 bytes that a thread keeps for its next requests to one partition, so that
// most of these requests need no lock. The first allocation of a thread creates its cache, and the
// cache is emptied when the thread ends. Only this thread may use the cache. The partition counts
// cached slots as allocated.
//
// Up to four partitions can have thread caches. In the installed programs no partition has them.
class ThreadCache {
 public:
  static constexpr int kMaxPartitions = 4;
  static constexpr size_t kLargestCachedIndex = BucketIndexFor(512);

  struct Stats {
    uint64_t allocs_tried = 0;
    uint64_t alloc_hits = 0;
    uint64_t alloc_misses = 0;
    uint64_t misses_empty = 0;
    uint64_t misses_too_large = 0;
    uint64_t frees_tried = 0;
    uint64_t frees_cached = 0;
    uint64_t frees_too_large = 0;
    uint64_t batch_fills = 0;
    // The next four members count all allocations and frees of the thread, including those that the
    // partition served. Only frees of direct maps aren't counted. The numbers of bytes are sums of
    // usable sizes.
    uint64_t allocations = 0;
    uint64_t allocated_bytes = 0;
    uint64_t deallocations = 0;
    uint64_t deallocated_bytes = 0;
  };

  // Reserves the `thread_cache_index` of `partition`, which no other partition may have.
  static void Init(Partition& partition);
  // Makes sure that the caches of a thread are emptied when the thread ends. The constructor of
  // each partition calls this function.
  static void EnsureKey();

  // Returns whether a partition with the `thread_cache_index` 0 exists.
  static bool IsEnabled();
  // Returns the calling thread's cache for the partition with the `thread_cache_index` 0. Returns
  // null if there is no such partition, or if the thread is about to end.
  static ThreadCache* GetOrCreateForCurrentThread();

  // Return the calling thread's cache for `partition`, which must have thread caches. `Get` returns
  // null if the thread has no cache yet. `GetOrCreate` returns null only if the thread is about to
  // end, or is just creating its caches.
  static ThreadCache* Get(const Partition& partition) {
    if (AddressOf(t_block_) <= kNoMoreCaches) return nullptr;
    ThreadCache* const cache = &t_block_[partition.config_.thread_cache_index];
    return cache->partition_ ? cache : nullptr;
  }
  static ThreadCache* GetOrCreate(Partition& partition) {
    ThreadCache* const cache = Get(partition);
    return cache ? cache : Create(partition);
  }

  // Gives all slots in the calling thread's caches back to their partitions.
  static void PurgeCurrentThread();
  // Gives all slots in this cache back to the partition.
  void Purge();
  // Asks the thread that owns this cache to call `Purge` when it next frees a slot. Any thread may
  // call this function.
  void RequestPurge() { purge_requested_.store(true, std::memory_order_relaxed); }

  // Returns a slot of the bucket. Returns 0 if the partition has to serve the request; the caller
  // must then call `CountAllocation`.
  uintptr_t TryAlloc(size_t bucket_index);
  void CountAllocation(size_t usable_size) {
    ++stats_.allocations;
    stats_.allocated_bytes += usable_size;
  }
  // Puts a slot that the program frees into the cache. Returns false if the slot is too large.
  bool TryFree(uintptr_t slot);

  // If `slot` is in the cache, ends the process with the report of a double free.
  void ReportIfCached(uintptr_t slot, size_t bucket_index) const;

  Partition& partition() const { return *partition_; }
  size_t cached_bytes() const { return cached_bytes_; }
  const Stats& stats() const { return stats_; }
  SchedulerLoopQuarantine& quarantine() { return quarantine_; }

  // The lock of the list of all caches. `Partition::LockAllForFork` acquires it.
  static PartitionLock& registry_lock();
  // Must be called in the child of a fork. Computes `cached_bytes` of all caches anew, because the
  // fork may have come just when another thread had changed its cache, but not yet `cached_bytes`.
  static void RecountAfterFork();

 private:
  // `t_block_` has this value while a thread's caches are being created, and once they are gone.
  // Such a thread allocates without a cache.
  static constexpr uintptr_t kNoMoreCaches = 1;

  // The cached slots of one size. `slot_size` and `usable_size` are copied here, because reading
  // the size from the partition's `Bucket` would be slow: other threads keep changing the same
  // cache line.
  struct CacheBucket {
    FreeSlotLink* head = nullptr;
    uint8_t count = 0;
    uint8_t limit = 0;
    uint16_t slot_size = 0;
    uint16_t usable_size = 0;
  };

  // Says to which bucket the slots of a partition page belong: the index of the bucket plus 1, or 0
  // if no slot of the page has been cached yet. A note stays true, since a span never changes its
  // bucket.
  //
  // The bucket could also be found in the span's metadata. But reading that is slow, because other
  // threads change the same cache line whenever they get slots from the partition or give them
  // back.
  using PageNote = std::atomic<uint8_t>;

  [[gnu::cold]] static ThreadCache* Create(Partition& partition);
  static void OnThreadExit(void* block);
  void Attach(Partition& partition);
  void Detach();

  // Called when `slot` is freed. If the cache accepts slots of this size, stores the slot's bucket
  // in `note` and returns true. Otherwise only counts the free, and returns false. Direct maps
  // aren't counted.
  bool NoteBucketIfCached(uintptr_t slot, PageNote& note);
  void CountFree(size_t usable_size) {
    ++stats_.frees_tried;
    ++stats_.deallocations;
    stats_.deallocated_bytes += usable_size;
  }
  void Push(CacheBucket& bucket, uintptr_t slot);
  void FillBucket(size_t bucket_index);
  // Gives slots back to the partition until only the `limit` slots that were freed last are left.
  void ClearBucket(CacheBucket& bucket, size_t limit);

  // The `PageNote`s of each partition, in the order of `thread_cache_index`.
  static inline constinit PageNote* all_page_notes_[kMaxPartitions] = {};
  // The calling thread's array of `kMaxPartitions` caches, or null, or `kNoMoreCaches`.
  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local ThreadCache* t_block_ =
      nullptr;

  // The partition to which this cache belongs. Null until the thread first needs the cache.
  Partition* partition_ = nullptr;
  uintptr_t pool_mask_ = 0;
  // A `PageNote` for each partition page of the pool. All caches of the partition share these
  // notes.
  PageNote* page_notes_ = nullptr;
  uint32_t cached_bytes_ = 0;
  std::atomic<bool> purge_requested_ = false;
  Stats stats_;
  CacheBucket buckets_[kLargestCachedIndex + 1];

  // The thread that owns the cache, and the neighbours in the list of all caches. They let a
  // debugger find every cached slot.
  pid_t thread_id_ = 0;
  ThreadCache* next_ = nullptr;
  ThreadCache* previous_ = nullptr;
  SchedulerLoopQuarantine quarantine_;
};

inline uintptr_t ThreadCache::TryAlloc(size_t bucket_index) {
  ++stats_.allocs_tried;
  if (bucket_index > kLargestCachedIndex) [[unlikely]] {
    ++stats_.alloc_misses;
    ++stats_.misses_too_large;
    return 0;
  }
  CacheBucket& bucket = buckets_[bucket_index];
  if (bucket.head) [[likely]] {
    ++stats_.alloc_hits;
  } else {
    ++stats_.alloc_misses;
    ++stats_.misses_empty;
    FillBucket(bucket_index);
    if (!bucket.head) return 0;
  }
  FreeSlotLink* const slot = bucket.head;
  bucket.head = slot->NextInPool(pool_mask_, bucket.slot_size);
  --bucket.count;
  cached_bytes_ -= bucket.slot_size;
  CountAllocation(bucket.usable_size);
  return AddressOf(slot);
}

[[gnu::always_inline]] inline void ThreadCache::Push(CacheBucket& bucket, uintptr_t slot) {
  // Overwrites the slot up to the end of its first cache line, so that a use after free is noticed.
  // This costs little, because `SetNext` below has to write to the same cache line anyway. The
  // reference count at the end of the slot isn't overwritten.
  //
  // The loop always writes three times 16 bytes, since branches would take longer. If the slot has
  // less room, the last writes go to the same place.
  constexpr uint64_t kPoison[] = {0xBADBAD00BADBAD00, 0xBADBAD00BADBAD00};
  constexpr size_t kCacheLine = 64;
  const size_t length =
      std::min(kCacheLine - slot % kCacheLine, RoundDown(bucket.usable_size, sizeof(kPoison)));
  const size_t last = length - sizeof(kPoison);
#pragma GCC unroll 3
  for (size_t offset = sizeof(FreeSlotLink); offset < kCacheLine; offset += sizeof(kPoison))
    memcpy(PointerTo(slot + std::min(offset, last)), kPoison, sizeof(kPoison));

  FreeSlotLink::At(slot)->SetNext(bucket.head, pool_mask_);
  bucket.head = FreeSlotLink::At(slot);
  ++bucket.count;
  cached_bytes_ += bucket.slot_size;
}

[[gnu::always_inline]] inline bool ThreadCache::TryFree(uintptr_t slot) {
  PageNote& note = page_notes_[slot % kPoolSize >> PartitionPageShift()];
  if (note.load(std::memory_order_relaxed) == 0 && !NoteBucketIfCached(slot, note)) [[unlikely]]
    return false;
  CacheBucket& bucket = buckets_[note.load(std::memory_order_relaxed) - 1];
  CountFree(bucket.usable_size);
  if (AddressOf(bucket.head) == slot) [[unlikely]]
    ReportDoubleFree(bucket.slot_size, 0);
  Push(bucket, slot);
  ++stats_.frees_cached;
  // Gives half of the slots back, not only one. Otherwise a thread that frees many slots in a row
  // would need the partition's lock for each of them.
  if (bucket.count > bucket.limit) [[unlikely]]
    ClearBucket(bucket, bucket.limit / 2);
  if (purge_requested_.load(std::memory_order_relaxed)) [[unlikely]]
    Purge();
  return true;
}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_THREAD_CACHE_H_
