#include "base/allocator/partition_arena/partition.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <mutex>
#include <random>
#include <span>
#include <thread>
#include <vector>

#include "base/allocator/partition_arena/pointer_checks.h"
#include "base/allocator/partition_arena/pool_manager.h"
#include "base/allocator/partition_arena/testing.h"
#include "base/allocator/partition_arena/thread_cache.h"
#include "base/allocator/partition_arena/thread_stack_registry.h"
#include "testing/child.h"

namespace partition_arena {
namespace {

constexpr size_t kKiB = 1024, kMiB = 1024 * kKiB;

TEST(PartitionTest, LeadsFromAnyAddressToItsSlot) {
  if (SystemPageSize() != 4096) GTEST_SKIP();
  constexpr struct {
    size_t alignment, size, usable_size, slot_size, reservation;
  } kCases[] = {
      {16, 0, 16, 16},
      {16, 17, 32, 32},
      {16, 40, 48, 48},
      {16, 256, 256, 256},
      {16, 257, 320, 320},
      {16, 512, 512, 512},
      {16, 513, 640, 640},
      {16, 1025, 1280, 1280},
      {16, 32768, 32768, 32768},
      {16, 32769, 32769, 40960},
      {16, 917505, 917505, 983040},
      {16, 983041, 983041, 987136, 2 * kMiB},
      {16, 2 * kMiB - 32 * kKiB, 2 * kMiB - 32 * kKiB, 2 * kMiB - 32 * kKiB, 2 * kMiB},
      {16, 2 * kMiB, 2 * kMiB, 2 * kMiB, 4 * kMiB},
      {64, 24, 64, 64},
      {4096, 5000, 8192, 8192},
      {32 * kKiB, 100, 100, 4096, 2 * kMiB},
      {32 * kKiB, kMiB, kMiB, kMiB, 2 * kMiB},
      {kMiB, 983040, 983040, 983040, 2 * kMiB},
      {kMiB, 5 * kMiB, 5 * kMiB, 5 * kMiB, 8 * kMiB},
  };
  Partition& partition = NewPartition();
  for (const auto& [alignment, size, usable_size, slot_size, reservation] : kCases) {
    SCOPED_TRACE(testing::Message() << size << " aligned to " << alignment);
    void* const neighbour = partition.AlignedAlloc(alignment, size);
    char* const slot = static_cast<char*>(partition.AlignedAlloc(alignment, size));
    EXPECT_EQ(AddressOf(slot) % alignment, 0u);
    EXPECT_EQ(Partition::UsableSize(slot), usable_size);
    EXPECT_EQ(partition.allocated_bytes(), 2 * slot_size);
    EXPECT_EQ(partition.direct_mapped_bytes(), 2 * reservation);
    if (alignment == 16) {
      EXPECT_EQ(partition.UsableSizeForRequest(size), slot_size);
    }
    for (const size_t offset : {size_t{0}, slot_size / 2, slot_size - 1}) {
      const SlotBounds found = FindSlotStart(AddressOf(slot + offset), PoolHandle::kRegular);
      EXPECT_EQ(found.start, AddressOf(slot));
      EXPECT_EQ(found.size, slot_size);
      EXPECT_FALSE(IsOutsideAllocation(slot + offset, slot_size - offset));
      EXPECT_TRUE(IsOutsideAllocation(slot + offset, slot_size - offset + 1));
    }
    Partition::Free(slot);
    Partition::Free(neighbour);
  }
  EXPECT_FALSE(IsOutsideAllocation(&kCases, kMiB));
}

TEST(PartitionTest, AddressesBetweenSpansAreInNoSlot) {
  const uintptr_t super_page = RoundDown(AddressOf(NewPartition().Alloc(64)), kSuperPageSize);
  // These addresses lie in the inaccessible pages at the start of a super page, in its unused part,
  // in the inaccessible pages at its end, and in another super page that isn't reserved.
  for (const uintptr_t address : {super_page, super_page + kMiB, super_page + kSuperPageSize - 1,
                                  super_page | (kPoolSize - 1)})
    EXPECT_FALSE(IsOutsideAllocation(PointerTo(address), kMiB)) << address - super_page;
}

TEST(PartitionTest, EverySizeGetsTheSmallestBucketInUseThatHoldsIt) {
  size_t index = 0;
  for (size_t size = 1; size <= kMaxBucketedSize; ++size) {
    if (size > SlotSizeOfBucket(index)) index += index < 15 || index == 109 ? 1 : 2;
    ASSERT_EQ(BucketIndexFor(size), index) << size;
  }
  EXPECT_EQ(BucketIndexFor(kMaxBucketedSize + 1), kSentinelBucketIndex);
}

TEST(PartitionTest, SpansWasteLittle) {
  if (SystemPageSize() != 4096) GTEST_SKIP();
  constexpr struct {
    size_t slot_size, pages, slots;
  } kCases[] = {{16, 4, 1024}, {48, 12, 1024}, {80, 15, 768},   {112, 16, 585},
                {224, 7, 128}, {32768, 8, 1},  {983040, 240, 1}};
  for (const auto& [slot_size, pages, slots] : kCases) {
    Bucket bucket;
    bucket.Init(slot_size);
    EXPECT_EQ(bucket.system_pages_per_span, pages) << slot_size;
    EXPECT_EQ(bucket.SlotsPerSpan(), slots) << slot_size;
  }
}

TEST(PartitionTest, ResizesInPlaceWhereLittleIsWasted) {
  constexpr struct {
    size_t from, to;
    bool stays;
  } kCases[] = {{24, 20, true},
                {24, 40, false},
                {100000, 110000, true},
                {4 * kMiB, 5 * kMiB, true},
                {4 * kMiB, 4 * kMiB - 16 * kKiB, true},
                {4 * kMiB, 6 * kMiB, false},
                {4 * kMiB, 3 * kMiB + kMiB / 2, false},
                {kMiB, 900000, false}};
  Partition& partition = NewPartition();
  for (const auto& [from, to, stays] : kCases) {
    SCOPED_TRACE(testing::Message() << from << " to " << to);
    void* const before = memset(partition.Alloc(from), 7, from);
    void* const after = partition.Realloc(before, to);
    EXPECT_EQ(after == before, stays);
    EXPECT_TRUE(IsFilledWith(after, std::min(from, to), 7));
    EXPECT_GE(Partition::UsableSize(after), to);
    memset(after, 8, to);
    EXPECT_EQ(partition.Realloc(after, 0), nullptr);
    EXPECT_EQ(partition.allocated_bytes(), 0u);
  }
}

TEST(PartitionTest, EmptySpansKeepTheirMemoryUntilTheRingOrTheCapIsFull) {
  constexpr size_t kSize = 256 * kKiB;
  const auto spans_kept = [](const PartitionConfig& config) {
    Partition& partition = NewPartition(config);
    std::vector<void*> slots(20);
    for (int round = 0; round < 5; ++round) {
      for (void*& slot : slots) slot = partition.Alloc(kSize);
      for (void* slot : slots) Partition::Free(slot);
    }
    const size_t kept = partition.committed_bytes() / kSize;
    // The partition reuses all of its spans, even the decommitted ones, before it reserves more
    // address space.
    const size_t reserved = partition.super_page_bytes();
    for (void*& slot : slots) slot = partition.Alloc(kSize);
    EXPECT_EQ(partition.super_page_bytes(), reserved);
    EXPECT_EQ(partition.committed_bytes(), slots.size() * kSize);
    return kept;
  };
  EXPECT_EQ(spans_kept({.least_dirty_cap = 16 * kMiB}), 16u);
  EXPECT_EQ(spans_kept({.empty_ring_size = 1024, .least_dirty_cap = 16 * kMiB}), 20u);
  EXPECT_EQ(spans_kept({}), 0u);
}

TEST(PartitionTest, AFreedSlotOfAFullSpanServesBeforeSlotsThatWereNeverUsed) {
  Partition& partition = NewPartition();
  std::vector<void*> slots(2000);
  for (void*& slot : slots) slot = partition.Alloc(64);
  Partition::Free(slots[0]);
  EXPECT_EQ(partition.Alloc(64), slots[0]);
}

TEST(PartitionTest, AlignedRequestsGiveTheirAddressSpaceBack) {
  Partition& partition = NewPartition();
  Partition::Free(partition.AlignedAlloc(2 * PartitionPageSize(), 64));
  EXPECT_EQ(partition.super_page_bytes() + partition.direct_mapped_bytes(), 0u);
}

// Lets several threads allocate, resize and free blocks that they share. So each thread also frees
// what others have allocated.
void Churn(Partition& partition) {
  struct Block {
    std::mutex mutex;
    void* memory = nullptr;
    size_t size = 0;
    uint8_t pattern = 0;
  };
  std::vector<Block> blocks(500);
  const auto work = [&](unsigned seed) {
    std::mt19937 random(seed);
    for (int i = 0; i < 2500; ++i) {
      Block& block = blocks[random() % blocks.size()];
      const std::lock_guard hold(block.mutex);
      ASSERT_TRUE(IsFilledWith(block.memory, block.size, block.pattern));
      const size_t size = random() % (size_t{1} << random() % (i % 32 ? 13 : 24));
      const size_t alignment = size_t{1} << random() % 21;
      const unsigned action = random() % 4;
      if (action > 0) Partition::FreeWithSize(block.memory, block.size);
      if (action == 0) {
        block.memory = partition.Realloc(block.memory, size);
        ASSERT_TRUE(IsFilledWith(block.memory, std::min(size, block.size), block.pattern));
      } else if (action == 1) {
        block.memory = partition.AllocZeroed(size);
        ASSERT_TRUE(IsFilledWith(block.memory, Partition::UsableSize(block.memory), 0));
      } else if (action == 2 && i % 4 == 0) {
        block.memory = partition.AlignedAlloc(alignment, size);
        ASSERT_EQ(AddressOf(block.memory) % alignment, 0u);
      } else {
        block.memory = partition.Alloc(size);
      }
      block.size = Partition::UsableSize(block.memory);
      block.pattern = static_cast<uint8_t>(random());
      ASSERT_GE(block.size, size);
      ASSERT_FALSE(IsOutsideAllocation(block.memory, block.size));
      if (block.memory) memset(block.memory, block.pattern, block.size);
    }
  };
  std::vector<std::thread> threads;
  for (unsigned seed = 0; seed < 8; ++seed) threads.emplace_back(work, seed);
  for (std::thread& thread : threads) thread.join();
  for (const Block& block : blocks) Partition::Free(block.memory);
}

TEST(PartitionTest, ManyThreadsNeverShareMemoryAndGiveAllOfItBack) {
  // The partitions are created only once, even if the test is repeated, because no two partitions
  // may have the same `thread_cache_index`.
  static Partition* const partitions[] = {
      &NewPartition(),
      &NewPartition({.zero_on_free = true, .empty_ring_size = 1024, .least_dirty_cap = 16 * kMiB}),
      &NewPartition({.thread_cache = true, .thread_cache_index = 2}),
      &NewPartition(
          {.thread_cache = true, .thread_cache_index = 3, .brp = true, .extra_in_slot_bytes = 4}),
  };
  for (size_t i = 0; i < std::size(partitions); ++i) {
    SCOPED_TRACE(i);
    Partition& partition = *partitions[i];
    Churn(partition);
    partition.DecommitEmptySpans();
    EXPECT_GT(partition.peak_allocated_bytes(), kMiB);
    EXPECT_EQ(partition.allocated_bytes(), 0u);
    EXPECT_EQ(partition.committed_bytes(), 0u);
    EXPECT_EQ(partition.direct_mapped_bytes(), 0u);
  }
}

// Calls the fork handlers directly. Real forks would hardly ever find one of these locks held,
// because threads hold them so briefly.
TEST(PartitionTest, AForkTakesAndFreesTheLocksBesideThoseOfPartitions) {
  Partition& partition = NewPartition();
  const PartitionLock* const locks[] = {&ThreadStackRegistry::Instance().lock(),
                                        &partition.first_quarantine().lock(),
                                        &partition.second_quarantine().lock(),
                                        &ThreadCache::registry_lock(),
                                        &PoolManager::Get(PoolHandle::kRegular).lock(),
                                        &PoolManager::Get(PoolHandle::kBrp).lock(),
                                        &PartitionRandom::lock()};
  const auto count_free = [&] {
    return std::ranges::count_if(
        locks, [](const PartitionLock* lock) { return IsFilledWith(lock, sizeof(*lock), 0); });
  };
  for (const auto after_fork : {&Partition::UnlockAllAfterFork, &Partition::ResetLocksAfterFork}) {
    Partition::LockAllForFork();
    EXPECT_EQ(count_free(), 0);
    after_fork();
    ASSERT_EQ(count_free(), std::ssize(locks));
  }
}

#ifndef TARVEL_SANITIZE  // The sanitizers need more memory than this test allows.
TEST_CHILD(AllocateAtTheLimit) {
  Partition& partition = NewPartition();
  void* const large = partition.Alloc(2 * kMiB);
  rlimit limit;
  getrlimit(RLIMIT_DATA, &limit);
  const rlimit normal = limit;

  // With the first limit, the kernel provides no memory at all. With the second limit it provides
  // some, which the `while` loop uses up. Afterwards there is enough memory for the heap's
  // metadata, but not for the allocations below.
  for (const rlim_t bytes : {size_t{1}, 64 * kMiB}) {
    limit.rlim_cur = bytes;
    setrlimit(RLIMIT_DATA, &limit);
    if (partition.AllocUnchecked(128 * kMiB)) return 1;
    while (partition.AllocUnchecked(500 * kKiB)) continue;
    // A request that fails must give its address space back. Otherwise this loop would use up the
    // pool, and the allocations at the end of this function would fail.
    for (size_t i = 0; i < kSuperPagesPerPool; ++i)
      if (partition.AllocUnchecked(500 * kKiB) || partition.AllocUnchecked(kMiB)) return 2;
    const size_t allocated = partition.allocated_bytes(), committed = partition.committed_bytes();
    if (partition.AllocUnchecked(kMiB) || partition.AllocZeroedUnchecked(900 * kKiB) ||
        partition.AlignedAllocUnchecked(kMiB, kMiB) || partition.ReallocUnchecked(large, 3 * kMiB))
      return 2;
    if (partition.allocated_bytes() != allocated || partition.committed_bytes() != committed ||
        partition.direct_mapped_bytes() != 4 * kMiB)
      return 3;
  }

  setrlimit(RLIMIT_DATA, &normal);
  for (const size_t size : {kMiB, 900 * kKiB, size_t{16}})
    memset(partition.AlignedAlloc(kMiB, size), 1, size);
  return partition.Realloc(large, 3 * kMiB) == large ? 0 : 4;
}

TEST(PartitionTest, UncheckedRequestsAnswerNullWhileMemoryIsShort) {
  EXPECT_EQ(testing::Child("AllocateAtTheLimit").Wait(), 0);
}

constexpr size_t kMostMappingsToUseUp = 1 << 18;

// Uses up the mappings that the kernel allows to this process. Afterwards every further mapping
// fails, until the caller unmaps the returned range.
std::span<char> UseUpMappings() {
  const size_t page = SystemPageSize(), length = 2 * kMostMappingsToUseUp * page;
  char* const range =
      static_cast<char*>(mmap(nullptr, length, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  for (size_t offset = page; offset < length; offset += 2 * page)
    if (mprotect(range + offset, page, PROT_READ) != 0) break;
  // Each call of `mprotect` above adds two mappings. So the last call fails even if the kernel
  // would allow one more mapping. The following calls use up that last mapping. They map shared
  // memory, because the kernel never merges two shared mappings into one.
  for (int i = 0; i < 8; ++i) mmap(nullptr, page, PROT_NONE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  return {range, length};
}

TEST_CHILD(ShrinkAndFreeWithoutMappings) {
  Partition& partition = NewPartition();
  void* const freed = memset(partition.Alloc(4 * kMiB), 7, 4 * kMiB);
  void* const shrunk = memset(partition.Alloc(5 * kMiB), 7, 5 * kMiB);
  const std::span<char> ballast = UseUpMappings();
  if (partition.AllocUnchecked(8 * kMiB)) return 1;
  if (partition.ReallocUnchecked(shrunk, 4 * kMiB) != shrunk) return 2;
  errno = EDOM;
  Partition::Free(freed);
  if (errno != EDOM) return 3;

  munmap(ballast.data(), ballast.size());
  // The next allocation reuses the address range of `freed`. It must contain neither the old bytes
  // nor the old metadata.
  void* const aligned = partition.AlignedAlloc(kMiB, 4 * kMiB);
  if (RoundDown(AddressOf(aligned), kSuperPageSize) != RoundDown(AddressOf(freed), kSuperPageSize))
    return 4;
  return IsFilledWith(aligned, 4 * kMiB, 0) && IsFilledWith(shrunk, 4 * kMiB, 7) ? 0 : 5;
}

TEST(PartitionTest, GivingMemoryBackNeedsNoFurtherMapping) {
  size_t limit = 0;
  std::ifstream("/proc/sys/vm/max_map_count") >> limit;
  if (limit == 0 || limit > kMostMappingsToUseUp) GTEST_SKIP();
  EXPECT_EQ(testing::Child("ShrinkAndFreeWithoutMappings").Wait(), 0);
}

TEST(PartitionDeathTest, SaysWhyWhenThePoolsDontFit) {
  const auto start = [] {
    const rlimit limit = {size_t{8} << 30, size_t{8} << 30};
    setrlimit(RLIMIT_AS, &limit);
    ShowReportOnTrap();
    NewPartition();
  };
  EXPECT_DEATH(start(), "Cannot reserve .* address space.*\\(12\\)\nerror=12 ");
}
#endif

TEST(PartitionDeathTest, NothingAroundADirectMapCanBeWritten) {
  Partition& partition = NewPartition();
  void* const grown = partition.Alloc(5 * kMiB);
  volatile char* const slot = static_cast<char*>(partition.Realloc(grown, 4 * kMiB));
  ASSERT_TRUE(slot == grown);
  EXPECT_DEATH(slot[-1] = 1, "");
  EXPECT_DEATH(slot[4 * kMiB] = 1, "");
  Partition::Free(grown);
  EXPECT_DEATH(slot[0] = 1, "");
}

TEST(PartitionDeathTest, EndsTheProcessWithAReport) {
  // `a` and `b` have already been freed. `a` is the first slot in the freelist of their span, and
  // `b` is the second.
  static constexpr struct {
    const char* report;
    void (*misuse)(Partition& partition, uint64_t* a, uint64_t* b);
  } kCases[] = {
      {"slotsize=64 entrypos=0 end",
       [](Partition&, uint64_t* a, uint64_t*) { Partition::Free(a); }},
      {"slotsize=64 end",
       [](Partition&, uint64_t*, uint64_t* b) {
         // Frees `b` for the second time. The heap doesn't notice this, because it compares `b`
         // only with the first slot in the freelist. But from now on, it believes that all slots of
         // the span are free. So it ends the process when the slot behind `b` is freed, which is
         // still allocated.
         Partition::Free(b);
         Partition::Free(b + 8);
       }},
      {"second=5 slotsize=64 end",
       [](Partition& partition, uint64_t* a, uint64_t*) {
         a[1] = 5;
         partition.Alloc(64);
       }},
      {"first=0 second=0 slotsize=64 end",
       [](Partition& partition, uint64_t* a, uint64_t*) {
         a[0] = a[1] = 0;
         partition.Alloc(64);
       }},
      {"first=.* slotsize=64 end",
       [](Partition& partition, uint64_t* a, uint64_t* b) {
         FreeSlotLink::At(AddressOf(a))
             ->SetNext(FreeSlotLink::At(AddressOf(b) + kSuperPageSize), -kPoolSize);
         partition.Alloc(64);
       }},
      {"first=.* slotsize=64 end",
       [](Partition& partition, uint64_t* a, uint64_t* b) {
         const uintptr_t guard = RoundDown(AddressOf(b), kSuperPageSize) + 64;
         FreeSlotLink::At(AddressOf(a))->SetNext(FreeSlotLink::At(guard), -kPoolSize);
         partition.Alloc(64);
       }},
      {"oom_size=2145386497 end",
       [](Partition& partition, uint64_t*, uint64_t*) { partition.Alloc(0x7FE00001); }},
      {"^end", [](Partition& partition, uint64_t*, uint64_t*) { partition.AlignedAlloc(48, 1); }},
      {"^end",
       [](Partition& partition, uint64_t*, uint64_t*) { partition.AlignedAlloc(2 * kMiB, 1); }},
      {"^end", [](Partition&, uint64_t* a, uint64_t*) { Partition::Free(&a); }},
      {"^end", [](Partition& partition, uint64_t*,
                  uint64_t*) { partition.FreeInPartition(NewPartition({.brp = true}).Alloc(64)); }},
      {"^end",
       [](Partition& partition, uint64_t* a, uint64_t*) {
         void* const impostor = partition.AllocZeroed(sizeof(Partition));
         SlotSpan::Of(AddressOf(a), partition.pool())->super_page().partition =
             static_cast<Partition*>(impostor);
         partition.Alloc(64);
       }},
      {"^end", [](Partition& partition, uint64_t*,
                  uint64_t*) { Partition::FreeWithSize(partition.Alloc(100), 200); }},
      {"^end", [](Partition&, uint64_t* a, uint64_t*) { IsOutsideAllocation(a, SIZE_MAX); }},
  };
  Partition& partition = NewPartition({.use_free_size = true});
  auto* const a = static_cast<uint64_t*>(partition.Alloc(64));
  auto* const b = static_cast<uint64_t*>(partition.Alloc(64));
  partition.Alloc(64);
  Partition::Free(b);
  Partition::FreeWithSize(a, 60);
  for (const auto& [report, misuse] : kCases)
    EXPECT_DEATH((ShowReportOnTrap(), misuse(partition, a, b)), report);
}

}  // namespace
}  // namespace partition_arena
