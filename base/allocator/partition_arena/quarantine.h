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
  // Whether the slots in a thread's quarantine are leaked when the thread ends, instead of freed.
  bool leak_on_destruction = false;
  bool enabled = false;
  // Whether slots in quarantine are filled with the byte 0xCD.
  bool zap = false;
  // The next two settings only affect the quarantines of threads. `purge_at_task_end` frees all
  // slots in the quarantine when the thread's outermost task ends. With `inside_tasks_only`, slots
  // that are freed while no task runs don't go to the quarantine.
  bool purge_at_task_end = false;
  bool inside_tasks_only = false;
  size_t largest_slot_size = kMaxBucketedSize;
};

// Counts the slots in all quarantines of one partition.
struct SchedulerLoopQuarantineStats {
  const Partition* const partition;
  std::atomic<uint64_t> bytes = 0;
  std::atomic<uint64_t> slots = 0;
  std::atomic<uint64_t> cumulative_slots = 0;
  std::atomic<uint64_t> cumulative_bytes = 0;
  // The number of slots that were freed at once because they were larger than the whole quarantine.
  std::atomic<uint64_t> misses = 0;
};

// A quarantine holds freed slots back for a while, before the partition can reuse them. If the
// program still uses a pointer to such a slot by mistake, it doesn't damage a new object there.
// When the quarantine is full, it frees slots in random order.
//
// A partition has two quarantines, which any thread may use. Each thread cache has another one,
// which only its thread may use. In the installed programs all quarantines are switched off.
class SchedulerLoopQuarantine {
 public:
  // `cache` is the thread cache to which the quarantine belongs, or null if it belongs to the
  // partition itself. The quarantine is switched off until `Configure` is called.
  void Init(Partition& partition, ThreadCache* cache);
  // Changes the settings. Frees all slots in the quarantine first.
  void Configure(SchedulerLoopQuarantineStats& stats, const SchedulerLoopQuarantineConfig& config);

  // Puts a slot that the program has freed into the quarantine. No `raw_ptr` may point to the slot.
  // Gives the slot back to the partition at once if the quarantine is switched off or the slot is
  // too large.
  void Quarantine(void* slot);
  // Frees slots until the quarantine holds at most `limit` bytes.
  void Purge(size_t limit);

  // These functions are only for the quarantine of a thread. They must be called when a task of the
  // thread begins, when a task ends, and when the thread ends. Tasks may be nested.
  void OnTaskEntry() { ++task_depth_; }
  void OnTaskExit();
  void OnThreadExit();

  // `Partition::LockAllForFork` acquires this lock.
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

// Tells the calling thread's quarantine that a task begins and ends with this scope. Does nothing
// unless `SetEnabled(true)` has been called and a partition with the `thread_cache_index` 0 exists.
// No installed program calls `SetEnabled`.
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
