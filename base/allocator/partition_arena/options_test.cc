// Tests of what can be switched on for a partition: zeroing, reference counts, thread caches and
// quarantines.

#include <gtest/gtest.h>

#include <barrier>
#include <thread>
#include <vector>

#include "base/allocator/partition_arena/partition.h"
#include "base/allocator/partition_arena/testing.h"
#include "base/allocator/partition_arena/thread_cache.h"
#include "base/core/raw_ptr.h"
#include "base/memory/raw_ptr_vector.h"

namespace partition_arena {
namespace {

using base::raw_ptr;

static_assert([] {
  int numbers[] = {1, 2};
  raw_ptr<int> pointer = numbers;
  return *++pointer;
}() == 2);

char* AllocChars(Partition& partition, size_t size) {
  return static_cast<char*>(partition.Alloc(size));
}

std::vector<void*> AllocMany(Partition& partition, size_t count, size_t size) {
  std::vector<void*> slots(count);
  for (void*& slot : slots) slot = partition.Alloc(size);
  return slots;
}

TEST(ZeroOnFreeTest, LeavesOnlyTheLink) {
  Partition& partition = NewPartition({.zero_on_free = true});
  const std::vector<void*> slots = AllocMany(partition, 2, 64);
  for (void* const slot : slots) memset(slot, 7, 64);
  Partition::Free(slots[0]);
  EXPECT_TRUE(IsFilledWith(static_cast<FreeSlotLink*>(slots[0]) + 1, 64 - sizeof(FreeSlotLink), 0));
  EXPECT_TRUE(IsFilledWith(slots[1], 64, 7));
}

TEST(RefCountTest, AFreedObjectIsPoisonedAndKeptWhileAPointerRemains) {
  Partition& partition = NewPartition({.brp = true});
  for (const size_t size : {1, 56, 100000, 3 << 20}) {
    // The first slot of a span has its reference count in a separate table, and the second slot has
    // it at its own end. So this tests both slots.
    for (void* const object : AllocMany(partition, 2, size)) {
      SCOPED_TRACE(size);
      const size_t usable_size = Partition::UsableSize(object);
      raw_ptr<char> pointer = static_cast<char*>(object) + usable_size;
      raw_ptr<char> copy = pointer - 1;
      const size_t allocated = partition.allocated_bytes();
      Partition::Free(object);
      pointer = nullptr;
      copy = *&copy;
      EXPECT_TRUE(IsFilledWith(object, usable_size, 0xEF));
      EXPECT_EQ(partition.held_for_references().slots, 1u);
      void* const other = partition.Alloc(size);
      EXPECT_NE(other, object);
      Partition::Free(other);

      const size_t held = partition.held_for_references().bytes;
      copy = nullptr;
      EXPECT_EQ(partition.allocated_bytes(), allocated - held);
      EXPECT_EQ(partition.held_for_references().bytes, 0u);
    }
  }
  EXPECT_EQ(partition.allocated_bytes(), 0u);
  EXPECT_EQ(partition.held_for_references().cumulative_slots, 8u);
}

TEST(RefCountTest, OneOfTheOwnerAndTheLastPointerFreesTheSlot) {
  Partition& partition = NewPartition({.brp = true});
  for (int round = 0; round < 20; ++round) {
    const std::vector<void*> objects = AllocMany(partition, 2000, 40);
    std::vector<raw_ptr<void>> pointers(objects.begin(), objects.end());
    std::barrier start(2);
    std::thread other([&] {
      start.arrive_and_wait();
      base::ClearRawPtrVector(pointers);
    });
    start.arrive_and_wait();
    for (void* const object : objects) Partition::Free(object);
    other.join();
    ASSERT_EQ(partition.allocated_bytes(), 0u);
    ASSERT_EQ(partition.held_for_references().slots, 0u);
  }
}

TEST(RefCountDeathTest, MisuseEndsTheProcess) {
  Partition& partition = NewPartition({.brp = true});
  const std::vector<void*> slots = AllocMany(partition, 5, 1);
  for (const int i : {1, 2, 3}) Partition::Free(slots[i]);
  EXPECT_DEATH((ShowReportOnTrap(), Partition::Free(slots[1])),
               "refcount=0 slotsize=32 entrypos=2");
  EXPECT_DEATH((ShowReportOnTrap(), raw_ptr<void>(slots[2]).get()), "^end");
  raw_ptr<char> pointer = AllocChars(partition, 56);
  EXPECT_DEATH((ShowReportOnTrap(), pointer += 57), "^end");
  EXPECT_DEATH((ShowReportOnTrap(), --pointer), "^end");
  EXPECT_DEATH((ShowReportOnTrap(), partition.AllocUnchecked(SIZE_MAX)), "^end");
  const auto take_one_reference_too_many = [] {
    ShowReportOnTrap();
    char* const slot = static_cast<char*>(AllocMany(NewPartition({.brp = true}), 2, 56)[1]);
    *reinterpret_cast<uint32_t*>(slot + 60) += 0x1FFFFFFE * 2;
    const raw_ptr<char> last = slot;
    fprintf(stderr, "last ");
    raw_ptr<char> one_more = slot;
  };
  EXPECT_DEATH(take_one_reference_too_many(), "^last end");
}

TEST(RefCountDeathTest, ASecondFreeIsFoundInTheCacheOfTheThread) {
  const auto free_again = [](size_t size) {
    ShowReportOnTrap();
    Partition& partition =
        NewPartition({.thread_cache = true, .thread_cache_index = 0, .brp = true});
    const std::vector<void*> slots = AllocMany(partition, 4, size);
    for (const int i : {1, 2, 3, 1}) Partition::Free(slots[i]);
  };
  EXPECT_DEATH(free_again(40), "refcount=0 slotsize=48 entrypos=2 end");
  EXPECT_DEATH(free_again(1000), "refcount=0 slotsize=1024 entrypos=2 end") << "too large for it";
}

// All tests share these two partitions, because no two partitions may have the same
// `thread_cache_index`. Each test uses them on a new thread, whose caches are empty.
Partition& QuarantiningPartition() {
  static Partition& partition = NewPartition({.thread_cache = true,
                                              .thread_cache_index = 0,
                                              .thread_quarantine = {.capacity_in_bytes = 1 << 20,
                                                                    .enabled = true,
                                                                    .purge_at_task_end = true,
                                                                    .inside_tasks_only = true}});
  return partition;
}

Partition& CachingPartition() {
  static Partition& partition = NewPartition({.thread_cache = true, .thread_cache_index = 1});
  return partition;
}

TEST(ThreadCacheTest, KeepsSmallSlotsUpToALimitUntilTheThreadEnds) {
  Partition& partition = CachingPartition();
  const size_t internal_bytes = InternalPartition().allocated_bytes();
  std::thread([&] {
    const std::vector<void*> slots = AllocMany(partition, 33, 512);
    ThreadCache::PurgeCurrentThread();
    ThreadCache& cache = *ThreadCache::Get(partition);
    Partition::Free(partition.Alloc(513));
    EXPECT_EQ(cache.cached_bytes(), 0u);

    for (size_t i = 0; i < 32; ++i) Partition::Free(slots[i]);
    EXPECT_EQ(cache.cached_bytes(), 32u * 512);
    Partition::Free(slots[32]);
    EXPECT_EQ(cache.cached_bytes(), 16u * 512);
    EXPECT_EQ(partition.allocated_bytes(), 16u * 512);
    for (const int i : {2, 7}) EXPECT_EQ(static_cast<uint64_t*>(slots[32])[i], 0xBADBAD00BADBAD00);
    EXPECT_EQ(partition.Alloc(500), slots[32]);
    cache.RequestPurge();
    Partition::Free(slots[32]);
    EXPECT_EQ(cache.cached_bytes(), 0u);
    Partition::Free(partition.Alloc(512));
    EXPECT_GT(cache.cached_bytes(), 0u);
  }).join();
  EXPECT_EQ(partition.allocated_bytes(), 0u);
  EXPECT_EQ(InternalPartition().allocated_bytes(), internal_bytes);
}

TEST(ThreadCacheTest, GivesEachSlotBackForItsOwnSizeAndCountsIt) {
  Partition& partition = CachingPartition();
  std::thread([&] {
    constexpr size_t kSizes[] = {16, 48, 512, 640, 2 << 20};
    // When the first slot of a page is freed, the thread cache notes the slot size of the page. In
    // the second round, it uses these notes.
    for (int round = 0; round < 2; ++round) {
      std::vector<void*> slots;
      for (const size_t size : kSizes) slots.push_back(partition.Alloc(size));
      for (size_t i = 0; i < slots.size(); ++i) {
        EXPECT_EQ(Partition::UsableSize(slots[i]), kSizes[i]);
        Partition::Free(slots[i]);
      }
    }
    const ThreadCache::Stats& stats = ThreadCache::Get(partition)->stats();
    EXPECT_EQ(stats.allocations, 10u);
    EXPECT_EQ(stats.allocated_bytes, 2u * (16 + 48 + 512 + 640 + (2 << 20)));
    EXPECT_EQ(stats.frees_cached, 6u);
    EXPECT_EQ(stats.frees_too_large, 2u);
    EXPECT_EQ(stats.deallocated_bytes, 2u * (16 + 48 + 512 + 640));
  }).join();
}

TEST(ThreadCacheTest, ADestructorThatRunsAfterTheCachesLeavesNothingBehind) {
  Partition& partition = CachingPartition();
  pthread_key_t key;
  pthread_key_create(&key, [](void* slot) {
    Partition::Free(slot);
    Partition::Free(CachingPartition().Alloc(16));
    EXPECT_EQ(ThreadCache::Get(CachingPartition()), nullptr);
  });
  std::thread([&] { pthread_setspecific(key, partition.Alloc(16)); }).join();
  pthread_key_delete(key);
  EXPECT_EQ(partition.allocated_bytes(), 0u);
}

TEST(ThreadCacheDeathTest, ChecksItsLinks) {
  const auto write_after_free = [] {
    ShowReportOnTrap();
    char* const slot = AllocChars(CachingPartition(), 48);
    Partition::Free(slot);
    ++slot[3];
    CachingPartition().Alloc(48);
  };
  EXPECT_DEATH(write_after_free(), "first=.* second=.* slotsize=48 end");
}

TEST(ThreadCacheDeathTest, NoticesASlotThatWasFreedTwice) {
  // Frees `slots[0]` and `slots[1]`, and frees `slots[again]` for the second time. Then makes
  // `allocations` allocations, and empties the thread cache.
  const auto misuse = [](size_t again, size_t allocations) {
    ShowReportOnTrap();
    // The other 8 slots stay allocated. If all slots of the span were free, the partition would
    // also notice the double free. Then this test would pass even if the thread cache didn't notice
    // it.
    const std::vector<void*> slots = AllocMany(CachingPartition(), 10, 48);
    ThreadCache::PurgeCurrentThread();
    for (void* const slot : {slots[0], slots[1], slots[again]}) Partition::Free(slot);
    AllocMany(CachingPartition(), allocations, 48);
    ThreadCache::PurgeCurrentThread();
  };
  EXPECT_DEATH(misuse(1, 0), "slotsize=48 entrypos=0 end");
  EXPECT_DEATH(misuse(0, 0), "slotsize=48 end");
  // After the double free, the cache's list of free slots is a circle and never ends. So even the
  // fourth allocation gets a slot from the list, although only three were put into it.
  EXPECT_DEATH(misuse(0, 4), "slotsize=48 end");
}

TEST(QuarantineTest, HoldsZappedSlotsUpToItsCapacity) {
  Partition& partition = NewPartition(
      {.first_quarantine = {
           .capacity_in_bytes = 40 * 64, .enabled = true, .zap = true, .largest_slot_size = 4096}});
  SchedulerLoopQuarantine& branch = partition.first_quarantine();
  SchedulerLoopQuarantineStats& stats = partition.quarantine_stats();
  partition.second_quarantine().Quarantine(partition.Alloc(64));
  branch.Quarantine(partition.Alloc(4096));
  branch.Quarantine(partition.Alloc(8192));
  branch.Quarantine(partition.Alloc(2 << 20));
  EXPECT_EQ(partition.allocated_bytes(), 0u);
  EXPECT_EQ(stats.misses, 1u);

  for (void* const slot : AllocMany(partition, 100, 64)) {
    branch.Quarantine(slot);
    EXPECT_TRUE(IsFilledWith(slot, 64, 0xCD));
  }
  EXPECT_EQ(stats.slots, 40u);
  EXPECT_EQ(stats.cumulative_bytes, 100u * 64);
  EXPECT_EQ(partition.allocated_bytes(), 40u * 64);

  branch.Configure(stats, {});
  EXPECT_EQ(stats.bytes, 0u);
  EXPECT_EQ(partition.allocated_bytes(), 0u);
}

TEST(QuarantineTest, ZappingSparesWhatTheHeapKeepsInASlot) {
  Partition& partition = NewPartition(
      {.brp = true, .first_quarantine = {.capacity_in_bytes = 64, .enabled = true, .zap = true}});
  char* const slot = AllocChars(partition, 56);
  partition.first_quarantine().Quarantine(slot);
  EXPECT_TRUE(IsFilledWith(slot, 56, 0xCD));
  EXPECT_TRUE(IsFilledWith(slot + 56, 8, 0));
}

TEST(QuarantineTest, TakesASlotThatAsksForItFromItsLastReference) {
  Partition& partition =
      NewPartition({.brp = true, .first_quarantine = {.capacity_in_bytes = 64, .enabled = true}});
  // The second slot of a span has its reference count in its last 4 bytes. The highest bit of the
  // count sends the slot to the quarantine after the last reference has gone.
  char* const slot = static_cast<char*>(AllocMany(partition, 2, 56)[1]);
  raw_ptr<char> reference = slot;
  *reinterpret_cast<uint32_t*>(slot + 60) |= 0x80000000;
  Partition::Free(slot);
  EXPECT_EQ(partition.quarantine_stats().slots, 0u);
  reference = nullptr;
  EXPECT_EQ(partition.quarantine_stats().slots, 1u);
}

TEST(QuarantineTest, AThreadHoldsSlotsUntilItsOutermostTaskEnds) {
  Partition& partition = QuarantiningPartition();
  const SchedulerLoopQuarantineStats& stats = partition.quarantine_stats();
  ScopedQuarantineTask::SetEnabled(true);
  std::thread([&] {
    SchedulerLoopQuarantine& branch = ThreadCache::GetOrCreateForCurrentThread()->quarantine();
    branch.Quarantine(partition.Alloc(64));
    EXPECT_EQ(stats.slots, 0u);
    {
      const ScopedQuarantineTask outer;
      branch.Quarantine(partition.Alloc(64));
      {
        const ScopedQuarantineTask inner;
        branch.Quarantine(partition.Alloc(5000));
      }
      EXPECT_EQ(stats.slots, 2u);
    }
    EXPECT_EQ(stats.slots, 0u);

    // A quarantine that isn't limited to tasks holds its slots until the thread ends.
    branch.Configure(partition.quarantine_stats(), {.capacity_in_bytes = 64, .enabled = true});
    branch.Quarantine(partition.Alloc(64));
    EXPECT_EQ(stats.slots, 1u);
  }).join();
  ScopedQuarantineTask::SetEnabled(false);
  EXPECT_EQ(partition.allocated_bytes(), 0u);
}

}  // namespace
}  // namespace partition_arena
