/*
 * Delays the reuse of freed slots by holding them up to a byte limit. `Quarantine` offers a slot
 * to `TryHold`, which evicts others to make room, and a slot that isn't held is freed at once.
 * Evicted slots go to the thread cache if it takes them, otherwise in batches to the partition.
 * `Init` must come before `Configure`, which compares the partition of the counters with the one
 * set there.
 */
#include "base/allocator/partition_arena/quarantine.h"

#include <string.h>

#include <utility>

#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/partition_arena/thread_cache.h"

namespace partition_arena {
namespace {

constexpr int kZapByte = 0xCD;
constexpr size_t kSlotsPerBatch = 16;

}  // namespace

// Holds the lock of a quarantine, unless only one thread uses the quarantine.
class SchedulerLoopQuarantine::ScopedAccess {
 public:
  explicit ScopedAccess(SchedulerLoopQuarantine& branch)
      : lock_(branch.cache_ ? nullptr : &branch.lock_) {
    if (lock_) lock_->Acquire();
  }
  ~ScopedAccess() {
    if (lock_) lock_->Release();
  }

 private:
  PartitionLock* const lock_;
};

void SchedulerLoopQuarantine::Init(Partition& partition, ThreadCache* cache) {
  Require(!partition_ && (!cache || &cache->partition() == &partition));
  partition_ = &partition;
  cache_ = cache;
}

void SchedulerLoopQuarantine::Configure(SchedulerLoopQuarantineStats& stats,
                                        const SchedulerLoopQuarantineConfig& config) {
  Require(stats.partition == partition_);
  const ScopedAccess access(*this);
  // Runs before `stats_` changes, so that held slots are subtracted from the counters to which
  // they were added.
  PurgeLocked(0);
  entries_.Reset();
  stats_ = &stats;
  config_ = config;
  largest_bucket_index_ = BucketIndexFor(std::max<size_t>(config.largest_slot_size, 1));
  Require(largest_bucket_index_ < kBucketCount);
  if (config.enabled) random_.Seed();
}

void SchedulerLoopQuarantine::Quarantine(void* slot) {
  SlotSpan* const span = SlotSpan::Of(AddressOf(slot), partition_->pool());
  if (!TryHold(AddressOf(slot), span->bucket->slot_size))
    partition_->FreeUnreferenced(AddressOf(slot), span);
}

bool SchedulerLoopQuarantine::TryHold(uintptr_t slot, size_t size) {
  const ScopedAccess access(*this);
  // A quarantine without a thread cache never pauses, even with `inside_tasks_only`.
  const bool paused = cache_ && config_.inside_tasks_only && task_depth_ == 0;
  const size_t bucket_index = BucketIndexFor(size);
  if (!config_.enabled || paused || bucket_index > largest_bucket_index_) return false;
  if (size > config_.capacity_in_bytes) {
    ++stats_->misses;
    return false;
  }

  // The subtraction can't wrap around, since larger sizes were turned away above. With a capacity
  // of 4096 and a size of 512, this evicts until at most 3584 bytes are held.
  PurgeLocked(config_.capacity_in_bytes - size);
  bytes_ += size;
  entries_.Insert(entries_.end(), {slot, bucket_index});
  // Eviction takes the last entry, so this swap makes the next victim random. It may be the new
  // slot itself.
  std::swap(entries_.end()[-1], entries_.begin()[random_.Step() % entries_.size()]);
  ++stats_->slots;
  ++stats_->cumulative_slots;
  stats_->bytes += size;
  stats_->cumulative_bytes += size;
  // Leaves the reference count at the end of the slot unchanged: it says that the slot is free.
  if (config_.zap) memset(PointerTo(slot), kZapByte, size - partition_->extras());
  return true;
}

void SchedulerLoopQuarantine::Purge(size_t limit) {
  const ScopedAccess access(*this);
  PurgeLocked(limit);
}

// The caller must hold a `ScopedAccess`. If the thread cache takes none of 40 evicted slots, the
// partition is locked three times, for 16, 16 and 8 slots.
void SchedulerLoopQuarantine::PurgeLocked(size_t limit) {
  uintptr_t batch[kSlotsPerBatch];
  size_t batch_size = 0;
  const auto free_batch = [&] {
    const ScopedLock hold(partition_->lock_);
    while (batch_size > 0) {
      const uintptr_t slot = batch[--batch_size];
      partition_->FreeToSpan(slot, SlotSpan::Of(slot, partition_->pool()));
    }
  };

  while (bytes_ > limit) {
    const auto [slot, bucket_index] = entries_.TakeLast();
    const size_t size = SlotSizeOfBucket(bucket_index);
    bytes_ -= size;
    stats_->bytes -= size;
    --stats_->slots;
    if (cache_ && cache_->TryFree(slot)) continue;
    // Touches the slot before the partition is locked. If the kernel first has to provide the page,
    // other threads needn't wait for that.
    memset(PointerTo(slot), 0, sizeof(uintptr_t));
    batch[batch_size++] = slot;
    if (batch_size == kSlotsPerBatch) free_batch();
  }
  if (batch_size > 0) free_batch();
}

void SchedulerLoopQuarantine::OnTaskExit() {
  Require(task_depth_ > 0);
  // Only the outermost of nested tasks purges: when the depth drops from 2 to 1, nothing is freed.
  if (--task_depth_ == 0 && config_.purge_at_task_end) Purge(0);
}

void SchedulerLoopQuarantine::OnThreadExit() {
  if (!config_.leak_on_destruction) Purge(0);
  entries_.Reset();
}

// Null means that no task entry was counted, so no `OnTaskExit` may follow.
SchedulerLoopQuarantine* ScopedQuarantineTask::Enter() {
  ThreadCache* const cache = ThreadCache::GetOrCreateForCurrentThread();
  if (!cache) return nullptr;
  cache->quarantine().OnTaskEntry();
  return &cache->quarantine();
}

}  // namespace partition_arena
