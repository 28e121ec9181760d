// Tests of the heap's building blocks: memory pages, pools of address space, locks, random numbers
// and the log. Also tests the registry that records where the stack of each thread begins.

#include <gtest/gtest.h>
#include <limits.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <fstream>
#include <string>
#include <thread>

#include "base/allocator/partition_arena/heap_log.h"
#include "base/allocator/partition_arena/pages.h"
#include "base/allocator/partition_arena/partition_lock.h"
#include "base/allocator/partition_arena/pool_manager.h"
#include "base/allocator/partition_arena/random.h"
#include "base/allocator/partition_arena/safe_format.h"
#include "base/allocator/partition_arena/thread_stack_registry.h"
#include "testing/eventually.h"

// The tests call the building blocks directly, without creating a partition, and compare the
// outcome with exact addresses, counts or texts. Some first bring about a condition that is rare
// in practice, such as an occupied address, a missed wake-up or a forbidden source of entropy.
// This flag and the `getentropy` below work together for the last of these. The flag applies to
// the whole process and isn't atomic, so a test must clear it again before anything else needs
// entropy.
static bool g_entropy_is_forbidden = false;

// Takes the place of the C library's function of the same name in this program. `getrandom`
// returns a number of bytes, which has to be turned into the 0 or -1 that callers of `getentropy`
// expect. While the flag is set, the system call is skipped and `buffer` stays as it was.
extern "C" int getentropy(void* buffer, size_t length) {
  return g_entropy_is_forbidden || syscall(SYS_getrandom, buffer, length, 0) < 0 ? -1 : 0;
}

namespace partition_arena {
namespace {

TEST(PagesTest, ReservesAtAnOffsetFromAnAlignment) {
  constexpr size_t kAlignment = size_t{1} << 30, kLength = 1 << 20, kOffset = 1 << 16;
  const uintptr_t first = ReservePagesAligned(kLength, kAlignment, PageAccess::kNone, kOffset);
  // The range at `first` is still reserved, so the preferred address can't be granted, and the
  // call has to find another one with the same offset.
  const uintptr_t second =
      ReservePagesAligned(kLength, kAlignment, PageAccess::kNone, kOffset, /*preferred=*/first);
  EXPECT_NE(first, second);
  for (const uintptr_t start : {first, second}) {
    EXPECT_EQ(start % kAlignment, kOffset);
    UnmapPages(start, kLength);
  }
}

#ifndef TARVEL_SANITIZE  // The sanitizers have their shadow memory at that address.
TEST(PagesTest, ReservesWhereEveryHintIsTaken) {
  // `ReservePagesAligned` first tries random addresses. Because of the large alignment, all of them
  // are rounded up to the same address, which this test occupies.
  constexpr size_t kAlignment = size_t{1} << 45, kLength = 1 << 20;
  const auto mapped_pages = [] {
    size_t pages = 0;
    // The first number in this file is the size of the whole address space of the process in
    // pages. It includes pages that are reserved but inaccessible.
    std::ifstream("/proc/self/statm") >> pages;
    return pages;
  };
  ASSERT_EQ(MapPages(kAlignment, SystemPageSize(), PageAccess::kNone), kAlignment);
  const size_t before = mapped_pages();
  const uintptr_t start = ReservePagesAligned(kLength, kAlignment, PageAccess::kNone);
  EXPECT_NE(start, 0u);
  EXPECT_EQ(start % kAlignment, 0u);
  // An aligned range can be cut out of a larger one. The count shows that no surplus stays mapped:
  // with pages of 4 KiB, it may grow by just 256.
  EXPECT_EQ(mapped_pages(), before + kLength / SystemPageSize());
  UnmapPages(start, kLength);
  UnmapPages(kAlignment, SystemPageSize());
}
#endif

TEST(PoolSpaceTest, OwnsExactlyItsPools) {
  // Two threads may call `Init` at the same time, and both calls must leave the same pools behind.
  std::thread other(PoolSpace::Init);
  PoolSpace::Init();
  other.join();
  const uintptr_t base = PoolSpace::Base(PoolHandle::kRegular);
  EXPECT_EQ(PoolSpace::HandleOf(base - 1), PoolHandle::kNone);
  EXPECT_EQ(PoolSpace::HandleOf(base + kPoolSize - 1), PoolHandle::kRegular);
  EXPECT_EQ(PoolSpace::HandleOf(base + kPoolSize), PoolHandle::kBrp);
  EXPECT_EQ(PoolSpace::HandleOf(base + 2 * kPoolSize), PoolHandle::kNone);
  EXPECT_EQ(PoolSpace::HandleOf(0), PoolHandle::kNone);
}

TEST(PoolManagerTest, HandsOutTheLowestRunThatFits) {
  const auto page = [](size_t index) { return (100 + index) * kSuperPageSize; };
  PoolManager::Pool pool;
  pool.Init(page(0), 8 * kSuperPageSize);
  EXPECT_EQ(pool.ReserveFirstFit(2 * kSuperPageSize), page(0));
  EXPECT_TRUE(pool.TryReserveAt(page(3), kSuperPageSize));
  EXPECT_FALSE(pool.TryReserveAt(page(2), 2 * kSuperPageSize));
  EXPECT_FALSE(pool.TryReserveAt(page(7), 2 * kSuperPageSize));
  EXPECT_FALSE(pool.TryReserveAt(page(0) - kSuperPageSize, kSuperPageSize));
  // Pages 0, 1 and 3 are taken, so the first run of three is 4 to 6. That leaves 2 and 7, which
  // are free but not adjacent, and so the next request for two pages fails.
  EXPECT_EQ(pool.ReserveFirstFit(3 * kSuperPageSize), page(4));
  EXPECT_EQ(pool.ReserveFirstFit(2 * kSuperPageSize), 0u);
  EXPECT_EQ(pool.ReserveFirstFit(kSuperPageSize), page(2));
  EXPECT_EQ(pool.ReserveFirstFit(kSuperPageSize), page(7));
  EXPECT_EQ(pool.ReserveFirstFit(kSuperPageSize), 0u);
  // Frees the second half of the first reservation together with page 2, which was reserved
  // separately. A release needn't match a single reservation.
  pool.Release(page(1), 2 * kSuperPageSize);
  EXPECT_EQ(pool.ReserveFirstFit(2 * kSuperPageSize), page(1));
}

TEST(PartitionLockTest, ASleeperThatNobodyWakesGetsTheLockAllTheSame) {
  PartitionLock lock;
  lock.Acquire();
  std::atomic<bool> got_it = false;
  std::thread sleeper([&] {
    const ScopedLock hold(lock);
    got_it = true;
  });
  // Gives the other thread time to fall asleep in `Acquire`.
  usleep(50'000);
  EXPECT_FALSE(got_it);
  // Releases the lock without waking the sleeping thread, as if `Release` had missed it.
  lock.ResetAfterFork();
  ASSERT_TRUE(testing::Eventually([&] { return got_it.load(); }));
  sleeper.join();
}

TEST(RandomTest, HasASecondSourceWhereTheFirstIsForbidden) {
  std::array<uint64_t, 4> first = {}, second = {};
  g_entropy_is_forbidden = true;
  GetRandomBytes(&first, sizeof(first));
  GetRandomBytes(&second, sizeof(second));
  g_entropy_is_forbidden = false;
  // Buffers that were left untouched would both be zero and fail here. Random words are equal by
  // chance in only about one of 2^62 runs.
  for (size_t i = 0; i < first.size(); ++i) EXPECT_NE(first[i], second[i]);
}

TEST(SafeFormatTest, FormatsByTheTypeOfTheArgument) {
  const struct {
    const char* format;
    FormatArgument argument;
    std::string text;
  } kCases[] = {
      {"%d%%", INT_MIN, "-2147483648%"},
      {"%d", INT64_MIN, "-9223372036854775808"},
      {"%d", UINT64_MAX, "18446744073709551615"},
      {"%o", UINT64_MAX, "1777777777777777777777"},
      {"%05d", -42, "-0042"},
      {"%5d", -42, "  -42"},
      {"%08x", 255, "000000ff"},
      {"%X", int8_t{-2}, "FE"},
      {"%06p", PointerTo(0xab), "0x00ab"},
      {"%3c", 'x', "  x"},
      {"a%cb", 0, "a"},
      {"%4s", "ab", "  ab"},
      {"%5s", static_cast<const char*>(nullptr), "<NULL>"},
      {"%s", 1, "%s"},
      {"%q %d %d %", 1, "%q 1 %d %"},
      {"%99999999999999999999d", 1, "%d"},
  };
  for (const auto& [format, argument, text] : kCases) {
    for (const size_t size : {1, 4, 64}) {
      char buffer[64];
      // The result is the length of the full text, even if the buffer is too small. With a size of
      // 4, the first case still returns 12, but stores only "-21" and the terminator.
      EXPECT_EQ(SafeFormat(buffer, size, format, {argument}), std::ssize(text)) << format;
      EXPECT_EQ(buffer, text.substr(0, size - 1)) << format;
    }
  }
  EXPECT_EQ(SafeFormat(nullptr, 0, "text", {}), -1);
}

TEST(HeapLogTest, WritesWholeLinesAndKeepsErrno) {
  testing::internal::CaptureStderr();
  errno = EDOM;
  HeapLogMessage("a/b/c", 92, kLogError) << "x" << -3;
  HeapLogMessage("c", 1, -1) << "verbose";
  HeapLogMessage("c", 1, 4) << std::string(300, 'y').c_str();
  // Must come before the captured output is fetched, since reading it may change `errno`.
  EXPECT_EQ(errno, EDOM);
  // The long line is cut to 256 characters: 15 for the prefix, 240 for the text and 1 for the
  // newline. The message of level -1 doesn't appear at all.
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[ERROR:c(92)] x-3\n[UNKNOWN:c(1)] " + std::string(240, 'y') + "\n");
  EXPECT_DEATH(HeapLogMessage("c", 1, kLogFatal) << "x", "^.FATAL:c.1.. x\n");
}

TEST(ThreadStackRegistryTest, KeepsTheFirstTopOfEachThread) {
  ThreadStackRegistry registry;
  int first, second;
  std::thread([&] {
    registry.Register(&second);
    // On Linux, the process ID is also the thread ID of the main thread, which hasn't registered
    // yet.
    EXPECT_EQ(registry.StackTopOf(getpid()), nullptr);
  }).join();
  // The main thread has no entry at this point, so this call must do nothing.
  registry.Unregister();
  registry.Register(&first);
  registry.Register(&second);
  std::thread([&] {
    registry.Register(&second);
    EXPECT_EQ(registry.StackTopOf(gettid()), &second);
    registry.Unregister();
    EXPECT_EQ(registry.StackTopOf(gettid()), nullptr);
  }).join();
  // Neither the second `Register` of this thread nor the `Unregister` of the other one has changed
  // this entry.
  EXPECT_EQ(registry.StackTopOf(gettid()), &first);
}

}  // namespace
}  // namespace partition_arena
