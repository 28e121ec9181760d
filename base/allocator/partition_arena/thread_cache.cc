#include "base/allocator/partition_arena/thread_cache.h"

#include <pthread.h>
#include <unistd.h>

#include <memory>
#include <span>

namespace partition_arena {
namespace {

constexpr size_t kMaxLimit = 128;
// An empty cache bucket is refilled with `limit / kFillDivisor` slots.
constexpr size_t kFillDivisor = 8;

struct Registry {
  PartitionLock lock;
  ThreadCache* newest = nullptr;
};
constinit Registry g_registry;
constinit bool g_has_key = false;
constinit pthread_key_t g_key = 0;
constinit std::atomic<Partition*> g_owners[ThreadCache::kMaxPartitions] = {};

// Tools that search the memory of a process find the registry between these two markers.
constexpr uint64_t kFirstMarker = 0x7A1B'CAC4'E5F0'0D01, kSecondMarker = 0x10D0'0F5E'4CAC'B1A7;
constinit const volatile struct {
  uint64_t first_marker = kFirstMarker;
  const Registry* registry = &g_registry;
  uint64_t zero = 0;
  uint64_t second_marker = kSecondMarker;
} g_locator;

uint8_t LimitFor(size_t slot_size) {
  return slot_size <= 128 ? kMaxLimit : slot_size <= 256 ? 64 : 32;
}

}  // namespace

void ThreadCache::Init(Partition& partition) {
  const int index = partition.config_.thread_cache_index;
  Require(index >= 0 && index < kMaxPartitions);
  EnsureKey();
  // The array has one `PageNote` for each partition page of the pool. But it takes little memory,
  // because the kernel only provides those pages of the array to which notes are written.
  all_page_notes_[index] =
      static_cast<PageNote*>(InternalPartition().AllocZeroed(kPoolSize >> PartitionPageShift()));
  Partition* unused = nullptr;
  Require(g_owners[index].compare_exchange_strong(unused, &partition));
}

void ThreadCache::EnsureKey() {
  const ScopedLock hold(g_registry.lock);
  if (!g_has_key) Require(pthread_key_create(&g_key, &OnThreadExit) == 0);
  g_has_key = true;
}

bool ThreadCache::IsEnabled() { return g_owners[0].load(); }

ThreadCache* ThreadCache::GetOrCreateForCurrentThread() {
  Partition* const partition = g_owners[0];
  return partition ? GetOrCreate(*partition) : nullptr;
}

ThreadCache* ThreadCache::Create(Partition& partition) {
  if (AddressOf(t_block_) == kNoMoreCaches) return nullptr;
  Require(g_locator.first_marker == kFirstMarker);
  if (!t_block_) {
    // `pthread_setspecific` may allocate memory, and so call this function again. `kNoMoreCaches`
    // lets that allocation go directly to the partition.
    t_block_ = PointerTo<ThreadCache>(kNoMoreCaches);
    auto* const block =
        static_cast<ThreadCache*>(InternalAlloc(kMaxPartitions * sizeof(ThreadCache)));
    std::uninitialized_default_construct_n(block, kMaxPartitions);
    Require(pthread_setspecific(g_key, block) == 0);
    t_block_ = block;
  }
  ThreadCache& cache = t_block_[partition.config_.thread_cache_index];
  const ScopedLock hold(partition.thread_cache_creation_lock_);
  cache.Attach(partition);
  return &cache;
}

void ThreadCache::Attach(Partition& partition) {
  partition_ = &partition;
  pool_mask_ = partition.pool_mask_;
  page_notes_ = all_page_notes_[partition.config_.thread_cache_index];
  thread_id_ = gettid();
  for (size_t i = 0; i < std::size(buckets_); ++i) {
    const size_t slot_size = SlotSizeOfBucket(i);
    buckets_[i] = {
        .limit = LimitFor(slot_size),
        .slot_size = static_cast<uint16_t>(slot_size),
        .usable_size = static_cast<uint16_t>(slot_size - std::min(slot_size, partition.extras_))};
  }
  quarantine_.Init(partition, this);
  quarantine_.Configure(partition.quarantine_stats_, partition.config_.thread_quarantine);

  const ScopedLock hold(g_registry.lock);
  next_ = g_registry.newest;
  if (next_) next_->previous_ = this;
  g_registry.newest = this;
}

void ThreadCache::OnThreadExit(void* block) {
  // Other destructors of the thread may still run, and allocate or free memory. They must use the
  // partition directly, since a new cache might never be emptied.
  t_block_ = PointerTo<ThreadCache>(kNoMoreCaches);
  for (ThreadCache& cache : std::span(static_cast<ThreadCache*>(block), kMaxPartitions))
    if (cache.partition_) cache.Detach();
  InternalFree(block);
}

void ThreadCache::Detach() {
  {
    const ScopedLock hold(g_registry.lock);
    (previous_ ? previous_->next_ : g_registry.newest) = next_;
    if (next_) next_->previous_ = previous_;
  }
  quarantine_.OnThreadExit();
  Purge();
}

bool ThreadCache::NoteBucketIfCached(uintptr_t slot, PageNote& note) {
  const SlotSpan* const span = SlotSpan::Of(slot, partition_->pool_);
  if (span->bucket->is_direct_map()) return false;
  const auto bucket_index = static_cast<size_t>(span->bucket - partition_->buckets_);
  if (bucket_index > kLargestCachedIndex) {
    CountFree(span->UtilizedSlotSize() - partition_->extras_);
    ++stats_.frees_too_large;
    return false;
  }
  note.store(static_cast<uint8_t>(bucket_index + 1), std::memory_order_relaxed);
  return true;
}

void ThreadCache::FillBucket(size_t bucket_index) {
  ++stats_.batch_fills;
  CacheBucket& bucket = buckets_[bucket_index];
  uintptr_t slots[kMaxLimit / kFillDivisor];
  size_t count = 0;
  {
    const ScopedLock hold(partition_->lock_);
    for (bool fresh = false; count < bucket.limit / kFillDivisor; ++count) {
      slots[count] = partition_->AllocFromBucket(partition_->buckets_[bucket_index],
                                                 kReturnNull | kFastPathOnly, bucket.slot_size,
                                                 PartitionPageSize(), fresh);
      if (!slots[count]) break;
    }
  }
  for (const uintptr_t slot : std::span(slots, count)) Push(bucket, slot);
}

void ThreadCache::ClearBucket(CacheBucket& bucket, size_t limit) {
  if (bucket.count <= limit) return;
  // Reads and checks the whole list first, so that the partition is locked only for a short time.
  FreeSlotLink* slots[kMaxLimit + 1];
  // If the list is damaged, it may have yielded more slots than were put into it. Then the unsigned
  // count has wrapped around below 0.
  if (bucket.count > std::size(slots)) ReportUnspecifiedCorruption(bucket.slot_size);
  FreeSlotLink* link = bucket.head;
  for (size_t i = 0; i < bucket.count; ++i) {
    if (!link) ReportUnspecifiedCorruption(bucket.slot_size);
    slots[i] = link;
    link = link->NextInPool(pool_mask_, bucket.slot_size);
  }
  // The list must end here. If a slot was freed twice, the list is a circle and goes on.
  if (link) ReportUnspecifiedCorruption(bucket.slot_size);

  if (limit == 0) {
    bucket.head = nullptr;
  } else {
    slots[limit - 1]->SetNext(nullptr, pool_mask_);
  }
  const std::span surplus(slots + limit, bucket.count - limit);
  cached_bytes_ -= surplus.size() * bucket.slot_size;
  bucket.count = static_cast<uint8_t>(limit);

  const ScopedLock hold(partition_->lock_);
  for (const FreeSlotLink* const slot : surplus)
    partition_->FreeToSpan(AddressOf(slot), SlotSpan::Of(AddressOf(slot), partition_->pool_));
}

void ThreadCache::Purge() {
  purge_requested_.store(false, std::memory_order_relaxed);
  for (CacheBucket& bucket : buckets_) ClearBucket(bucket, 0);
}

void ThreadCache::PurgeCurrentThread() {
  if (AddressOf(t_block_) <= kNoMoreCaches) return;
  for (ThreadCache& cache : std::span(t_block_, kMaxPartitions))
    if (cache.partition_) cache.Purge();
}

void ThreadCache::ReportIfCached(uintptr_t slot, size_t bucket_index) const {
  if (bucket_index > kLargestCachedIndex) return;
  const CacheBucket& bucket = buckets_[bucket_index];
  const FreeSlotLink* link = bucket.head;
  for (size_t position = 0; link && position < bucket.count; ++position) {
    if (AddressOf(link) == slot) ReportDoubleFree(bucket.slot_size, position);
    link = link->NextInPool(pool_mask_, bucket.slot_size);
  }
}

PartitionLock& ThreadCache::registry_lock() { return g_registry.lock; }

void ThreadCache::RecountAfterFork() {
  const ScopedLock hold(g_registry.lock);
  for (ThreadCache* cache = g_registry.newest; cache; cache = cache->next_) {
    cache->cached_bytes_ = 0;
    for (const CacheBucket& bucket : cache->buckets_)
      cache->cached_bytes_ += bucket.count * bucket.slot_size;
  }
}

}  // namespace partition_arena
