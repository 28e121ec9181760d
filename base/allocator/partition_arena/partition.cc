#include "base/allocator/partition_arena/partition.h"

#include <sched.h>
#include <unistd.h>

#include <new>

#include "base/allocator/partition_arena/pool_manager.h"
#include "base/allocator/partition_arena/thread_cache.h"
#include "base/allocator/partition_arena/thread_stack_registry.h"

namespace partition_arena {
namespace {

constexpr size_t kRefCountBytes = 8;
constexpr PoolHandle kPools[] = {PoolHandle::kRegular, PoolHandle::kBrp, PoolHandle::kConfigurable};

constinit PartitionLock g_list_lock;
constinit Partition* g_newest = nullptr;
constinit LazyPartition g_internal_partition;

PoolHandle ChoosePool(const PartitionConfig& config) {
  if (config.configurable_pool && PoolSpace::IsAvailable(PoolHandle::kConfigurable)) {
    Require(!config.brp);
    return PoolHandle::kConfigurable;
  }
  return config.brp ? PoolHandle::kBrp : PoolHandle::kRegular;
}

}  // namespace

Partition::Partition(const PartitionConfig& config) : config_(config) { Init(); }

void Partition::Init() {
  const size_t page_size = static_cast<size_t>(getpagesize());
  Require(page_size == SystemPageSize() && (page_size == 4096 || page_size == 16384));
  Require(config_.empty_ring_size > 0 && config_.empty_ring_size <= kMaxEmptyRingSize);

  PoolSpace::Init();
  pool_ = ChoosePool(config_);
  pool_mask_ = PoolSpace::BaseMask(pool_);
  if (config_.brp) {
    extras_ = config_.extra_in_slot_bytes + kRefCountBytes;
    // A free slot has a `FreeSlotLink` at its start, and its reference count at its end. In a
    // smaller slot, the two would overlap.
    least_size_ = sizeof(FreeSlotLink);
  }
  integrity_word_ = ~AddressOf(this);
  for (size_t i = 0; i < kBucketCount; ++i) buckets_[i].Init(SlotSizeOfBucket(i));

  for (SchedulerLoopQuarantine& branch : quarantines_) branch.Init(*this, nullptr);
  first_quarantine().Configure(quarantine_stats_, config_.first_quarantine);
  second_quarantine().Configure(quarantine_stats_, config_.second_quarantine);

  ThreadCache::EnsureKey();
  {
    const ScopedLock hold(g_list_lock);
    next_ = g_newest;
    if (next_) next_->previous_ = this;
    g_newest = this;
  }
  // This must be the last step, since other threads can find and use the partition afterwards.
  if (config_.thread_cache) ThreadCache::Init(*this);
}

void Partition::FailRequest(unsigned flags, OutOfMemoryReport report, size_t size) {
  if (flags & kReturnNull) return;
  lock_.Release();
  report({super_page_bytes() + direct_mapped_bytes(), allocated_bytes(), committed_bytes()}, size);
}

// Acquires the locks of the heap. All other code acquires them in this order too, so a fork can't
// cause a deadlock. The only exception is the creation of the internal partition, which this
// function therefore completes first.
void Partition::LockAllForFork() {
  // Creates the internal partition if it doesn't exist yet. Otherwise another thread could create
  // it while this function runs: that thread would hold one of the locks below and wait for
  // `g_list_lock`, which this function has already acquired.
  InternalPartition();
  ThreadStackRegistry::Instance().lock().Acquire();
  g_list_lock.Acquire();
  for (Partition* partition = g_newest; partition; partition = partition->next_) {
    partition->thread_cache_creation_lock_.Acquire();
    for (SchedulerLoopQuarantine& branch : partition->quarantines_) branch.lock().Acquire();
  }
  for (Partition* partition = g_newest; partition; partition = partition->next_)
    partition->lock_.Acquire();
  ThreadCache::registry_lock().Acquire();
  for (const PoolHandle pool : kPools) PoolManager::Get(pool).lock().Acquire();
  PartitionRandom::lock().Acquire();
}

void Partition::UnlockAll(void (PartitionLock::*unlock)()) {
  (PartitionRandom::lock().*unlock)();
  for (const PoolHandle pool : kPools) (PoolManager::Get(pool).lock().*unlock)();
  (ThreadCache::registry_lock().*unlock)();
  Partition* oldest = g_newest;
  while (oldest->next_) oldest = oldest->next_;
  for (Partition* partition = oldest; partition; partition = partition->previous_) {
    (partition->lock_.*unlock)();
    for (SchedulerLoopQuarantine& branch : partition->quarantines_) (branch.lock().*unlock)();
    (partition->thread_cache_creation_lock_.*unlock)();
  }
  (g_list_lock.*unlock)();
  (ThreadStackRegistry::Instance().lock().*unlock)();
}

void Partition::UnlockAllAfterFork() { UnlockAll(&PartitionLock::Release); }

void Partition::ResetLocksAfterFork() {
  UnlockAll(&PartitionLock::ResetAfterFork);
  ThreadCache::RecountAfterFork();
}

Partition& LazyPartition::Make(const PartitionConfig& config) {
  while (making_.test_and_set(std::memory_order_acquire)) sched_yield();
  if (!GetIfMade()) partition_.store(new (storage_) Partition(config), std::memory_order_release);
  making_.clear(std::memory_order_release);
  return *GetIfMade();
}

Partition& InternalPartition() { return g_internal_partition.Get({}); }

void* InternalAlloc(size_t size) { return InternalPartition().Alloc(size); }

void InternalFree(void* memory) {
  if (memory) InternalPartition().FreeInPartition(memory);
}

}  // namespace partition_arena
