#ifndef BASE_ALLOCATOR_PARTITION_ARENA_QUARANTINE_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_QUARANTINE_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>

#include "base/allocator/partition_arena/internal_vector.h"
#include "base/allocator/partition_arena/layout.h"
#include "base/allocator/partition_arena/partition_lock.h"
#include "base/allocator/partition_arena/random.h"
#include "base/allocator/partition_arena/size_classes.h"

namespace partition_arena {

class Partition;
class ThreadCache;

struct SchedulerLoopQuarantineConfig {
  size_t capacity_in_bytes = 0;
  // A thread that ends doesn't free what its branch holds.
  bool leak_on_destruction = false;
  bool enabled = false;
  // Fills held slots with 0xCD.
  bool zap = false;
  // These two are for the branches of threads.
  bool purge_at_task_end = false;
  bool inside_tasks_only = false;
  size_t largest_slot_size = kMaxBucketedSize;
};

// Of all branches of one partition.
struct SchedulerLoopQuarantineStats {
  const Partition* const partition;
  std::atomic<uint64_t> bytes = 0;
  std::atomic<uint64_t> slots = 0;
  std::atomic<uint64_t> cumulative_slots = 0;
  std::atomic<uint64_t> cumulative_bytes = 0;
  // Slots that were larger than the whole capacity.
  std::atomic<uint64_t> misses = 0;
};

// One branch of the quarantine: it holds freed slots back for a while, so that a stale pointer
// finds a dead slot rather than a new object, and frees them in random order when it needs room.
// A partition has two branches, which any thread may use, and each thread cache has one for its
// thread alone. All are off in the programs.
class SchedulerLoopQuarantine {
 public:
  // `cache` is null for a branch of the partition itself. The branch is off until configured.
  void Init(Partition& partition, ThreadCache* cache);
  // Frees what the branch holds first.
  void Configure(SchedulerLoopQuarantineStats& stats, const SchedulerLoopQuarantineConfig& config);

  // Takes an allocated slot of the partition that nobody uses or references any more. Frees it at
  // once if the branch is off or the slot too large.
  void Quarantine(void* slot);
  // Frees slots until at most `limit` bytes are held.
  void Purge(size_t limit);

  // For the branches of threads. Tasks may nest.
  void OnTaskEntry() { ++task_depth_; }
  void OnTaskExit();
  void OnThreadExit();

  // For forks.
  PartitionLock& lock() { return lock_; }

 private:
  struct Entry {
    uintptr_t slot;
    size_t bucket_index;
  };
  class ScopedAccess;

  bool TryHold(uintptr_t slot, size_t size);
  void PurgeLocked(size_t limit);

  Partition* partition_ = nullptr;
  ThreadCache* cache_ = nullptr;
  SchedulerLoopQuarantineStats* stats_ = nullptr;
  PartitionLock lock_;
  PartitionRandom random_;
  SchedulerLoopQuarantineConfig config_;
  size_t largest_bucket_index_ = kBucketCount - 1;
  int task_depth_ = 0;
  InternalVector<Entry> entries_;
  size_t bytes_ = 0;
};

// Stands around each task and tells the branch of the calling thread, if the partition with the
// first thread-cache index exists and the hooks are switched on. No program switches them on.
class [[nodiscard]] ScopedQuarantineTask {
 public:
  static void SetEnabled(bool enabled) { enabled_.store(enabled, std::memory_order_relaxed); }

  ScopedQuarantineTask() : branch_(enabled_.load(std::memory_order_relaxed) ? Enter() : nullptr) {}
  ~ScopedQuarantineTask() {
    if (branch_) branch_->OnTaskExit();
  }
  ScopedQuarantineTask(const ScopedQuarantineTask&) = delete;

 private:
  static SchedulerLoopQuarantine* Enter();

  static inline constinit std::atomic<bool> enabled_ = false;
  SchedulerLoopQuarantine* const branch_;
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_QUARANTINE_H_
