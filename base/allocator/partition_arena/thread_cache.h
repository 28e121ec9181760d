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

// Some free slots of up to 512 bytes that one thread keeps for itself, so that most of its requests
// to one partition take no lock. It is made by the thread's first allocation and emptied when the
// thread ends; only that thread may use it. For the partition, cached slots are allocated.
//
// Up to four partitions can have caches. Those of the programs have none.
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
    // Through the cache or past it, in usable bytes.
    uint64_t allocations = 0;
    uint64_t allocated_bytes = 0;
    uint64_t deallocations = 0;
    uint64_t deallocated_bytes = 0;
  };

  // Gives `partition` its index, which must be unused.
  static void Init(Partition& partition);
  // Prepares for threads that end. Every new partition calls it.
  static void EnsureKey();

  // Whether a partition has the index 0, and the calling thread's cache for it, or null.
  static bool IsEnabled();
  static ThreadCache* GetOrCreateForCurrentThread();

  // The calling thread's cache for `partition`, which has caches. A thread that has begun to end
  // gets no new one.
  static ThreadCache* Get(const Partition& partition) {
    if (AddressOf(t_block_) <= kNoMoreCaches) return nullptr;
    ThreadCache* const cache = &t_block_[partition.config_.thread_cache_index];
    return cache->partition_ ? cache : nullptr;
  }
  static ThreadCache* GetOrCreate(Partition& partition) {
    ThreadCache* const cache = Get(partition);
    return cache ? cache : Create(partition);
  }

  // Gives back what all caches of the calling thread hold.
  static void PurgeCurrentThread();
  void Purge();
  // From any thread: has the next free into this cache purge it.
  void RequestPurge() { purge_requested_.store(true, std::memory_order_relaxed); }

  // A slot of that bucket, or 0 if the partition has to serve the request, which the caller then
  // counts.
  uintptr_t TryAlloc(size_t bucket_index);
  void CountAllocation(size_t usable_size) {
    ++stats_.allocations;
    stats_.allocated_bytes += usable_size;
  }
  // False if the slot is too large to be cached.
  bool TryFree(uintptr_t slot);

  // Ends the process with the report of a double free if the cache holds `slot`.
  void ReportIfCached(uintptr_t slot, size_t bucket_index) const;

  Partition& partition() const { return *partition_; }
  size_t cached_bytes() const { return cached_bytes_; }
  const Stats& stats() const { return stats_; }
  SchedulerLoopQuarantine& quarantine() { return quarantine_; }

  // For forks, which may have caught other threads in the middle of a change.
  static PartitionLock& registry_lock();
  static void RecountAfterFork();

 private:
  // In place of a block.
  static constexpr uintptr_t kNoMoreCaches = 1;

  // Has its own copy of the sizes: other threads keep changing the cache line of the partition's.
  struct CacheBucket {
    FreeSlotLink* head = nullptr;
    uint8_t count = 0;
    uint8_t limit = 0;
    uint16_t slot_size = 0;
    uint16_t usable_size = 0;
  };

  // The index of a partition page's bucket plus 1, or 0 until a slot of that page has been cached.
  // A span keeps its bucket for ever. Its metadata says the same, but in a cache line that other
  // threads change whenever they fill or clear a bucket.
  using PageNote = std::atomic<uint8_t>;

  [[gnu::cold]] static ThreadCache* Create(Partition& partition);
  static void OnThreadExit(void* block);
  void Attach(Partition& partition);
  void Detach();

  // For a slot that is being freed. One that is too large is counted instead.
  bool NoteBucketIfCached(uintptr_t slot, PageNote& note);
  void CountFree(size_t usable_size) {
    ++stats_.frees_tried;
    ++stats_.deallocations;
    stats_.deallocated_bytes += usable_size;
  }
  void Push(CacheBucket& bucket, uintptr_t slot);
  void FillBucket(size_t bucket_index);
  // Keeps the `limit` slots that were freed last.
  void ClearBucket(CacheBucket& bucket, size_t limit);

  // By the index of their partition.
  static inline constinit PageNote* all_page_notes_[kMaxPartitions] = {};
  // The thread's `kMaxPartitions` caches.
  [[gnu::tls_model("initial-exec")]] static inline constinit thread_local ThreadCache* t_block_ =
      nullptr;

  // Null while the cache is unused.
  Partition* partition_ = nullptr;
  uintptr_t pool_mask_ = 0;
  // For every page of the pool; shared by all caches of the partition.
  PageNote* page_notes_ = nullptr;
  uint32_t cached_bytes_ = 0;
  std::atomic<bool> purge_requested_ = false;
  Stats stats_;
  CacheBucket buckets_[kLargestCachedIndex + 1];

  // For debuggers, which find all caches through the registry.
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
  // Poisons the rest of the cache line that the link is about to dirty anyway, but leaves a
  // reference count alone. The last chunk may be written several times, which spares the branches.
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
  // Halving keeps frees and allocations in turn from taking the lock every time.
  if (bucket.count > bucket.limit) [[unlikely]]
    ClearBucket(bucket, bucket.limit / 2);
  if (purge_requested_.load(std::memory_order_relaxed)) [[unlikely]]
    Purge();
  return true;
}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_THREAD_CACHE_H_
