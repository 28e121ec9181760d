/*
 * Tests the replaced allocation functions from outside, in a process that also contains the C
 * library's own heap. Most tests check by address which heap a block belongs to, or compare the
 * partition's byte counters before and after. All tests of a process share one malloc partition,
 * so the counters are compared with a value taken in the same test. Tests that must run out of
 * memory do so in a child process.
 */
#include <dlfcn.h>
#include <errno.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <stdio.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <atomic>
#include <thread>
#include <vector>

#include "base/allocator/partition_arena/testing.h"
#include "base/allocator/partition_arena/thread_stack_registry.h"
#include "base/allocator/shim/allocation_dispatch.h"

// Reaches the C library's heap although `malloc` is replaced, and so provides foreign blocks.
extern "C" void* __libc_malloc(size_t size);

namespace partition_arena {
namespace {

// These variables are volatile, so that the compiler doesn't know their values. Otherwise it would
// warn about impossible arguments.
volatile size_t g_huge = SIZE_MAX;
volatile size_t g_no_power_of_two = 24;
volatile size_t g_nothing = 0;

bool IsOurs(const void* pointer) { return PoolSpace::IsOwned(AddressOf(pointer)); }

TEST(ShimTest, EveryWayToAllocateLeadsToTheHeap) {
  char text[] = "line\n";
  FILE* const stream = fmemopen(text, sizeof(text), "r");
  char* line = nullptr;
  size_t capacity = 0;
  ASSERT_EQ(getline(&line, &capacity, stream), 5);
  fclose(stream);

  // `line` already exists here but is freed below with the other blocks, so its size is subtracted
  // in advance. The stream is closed by now and doesn't affect the count.
  const size_t before = MallocPartition().allocated_bytes() - malloc_usable_size(line);
  void* aligned = nullptr;
  EXPECT_EQ(posix_memalign(&aligned, 256, 10), 0);
  const size_t page = SystemPageSize();
  const std::pair<void*, size_t> blocks[] = {
      {line, 16},         {strdup("text"), 16},        {malloc(0), 16},
      {calloc(3, 5), 16}, {realloc(nullptr, 0), 16},   {reallocarray(nullptr, 3, 5), 16},
      {aligned, 256},     {aligned_alloc(64, 64), 64}, {memalign(1 << 20, 1), 1 << 20},
      {valloc(1), page},  {pvalloc(page + 1), page}};
  for (const auto& [block, alignment] : blocks) {
    EXPECT_TRUE(IsOurs(block));
    EXPECT_EQ(AddressOf(block) % alignment, 0u);
    free(block);
  }
  // This alignment is above the default one of `new`, so the compiler picks the overloads with
  // `std::align_val_t`. The loop with `int` covers those without.
  struct alignas(512) Wide {};
  for (Wide* const wide : {new Wide[3], new (std::nothrow) Wide[3]}) {
    EXPECT_TRUE(IsOurs(wide) && AddressOf(wide) % alignof(Wide) == 0);
    delete[] wide;
  }
  for (int* const number : {new int, new (std::nothrow) int}) {
    EXPECT_TRUE(IsOurs(number));
    delete number;
  }
  EXPECT_EQ(MallocPartition().allocated_bytes(), before);
}

TEST(ShimTest, ALibraryThatIsLoadedLaterUsesTheHeapToo) {
  void* const library = dlopen(LATE_LIBRARY, RTLD_NOW);
  ASSERT_TRUE(library) << dlerror();
  // The handle points to a record that the dynamic loader has allocated, so the loader uses the
  // heap as well.
  EXPECT_TRUE(IsOurs(library));
  void* const memory = reinterpret_cast<void* (*)()>(dlsym(library, "Allocate"))();
  EXPECT_TRUE(IsOurs(memory));
  free(memory);
  dlclose(library);
}

TEST(ShimTest, MemoryOfTheCLibraryGoesBackThere) {
  // `hblkhd` counts the bytes that the C library has mapped for single large blocks. 64 MiB is
  // large enough for such a mapping, which `free` unmaps at once, so the counter shows both that
  // the block grew there and that it was released there.
  const size_t in_use = mallinfo2().hblkhd;
  void* const memory = realloc(memset(__libc_malloc(100), 7, 100), 64 << 20);
  EXPECT_FALSE(IsOurs(memory));
  EXPECT_TRUE(IsFilledWith(memory, 100, 7));
  EXPECT_GT(mallinfo2().hblkhd, in_use);
  free(memory);
  EXPECT_EQ(mallinfo2().hblkhd, in_use);
}

TEST(ShimTest, ImpossibleRequestsAreRefused) {
  static void* const kept = malloc(8);
  static constexpr struct {
    void* (*request)();
    int error;
  } kCases[] = {
      {[] { return malloc(g_huge); }, ENOMEM},
      {[] { return malloc(kMaxDirectMappedSize + 1); }, ENOMEM},
      {[] { return calloc(g_huge / 2 + 2, 2); }, ENOMEM},
      {[] { return realloc(kept, g_huge); }, ENOMEM},
      {[] { return pvalloc(g_huge); }, ENOMEM},
      {[] { return memalign(2 << 20, 1); }, ENOMEM},
      {[] { return aligned_alloc(g_no_power_of_two, 24); }, EINVAL},
  };
  // From here on, calling the new handler ends the process. So the cases also show that impossible
  // requests are refused before the handler is called.
  InterceptSystemAllocations();
  for (const auto& expected : kCases) {
    errno = 0;
    EXPECT_EQ(expected.request(), nullptr) << &expected - kCases;
    EXPECT_EQ(errno, expected.error) << &expected - kCases;
  }
  void* untouched = nullptr;
  EXPECT_EQ(posix_memalign(&untouched, 4, 1), EINVAL);
  EXPECT_EQ(posix_memalign(&untouched, 8, g_huge), ENOMEM);
  EXPECT_EQ(operator new(g_huge, std::nothrow), nullptr);
  EXPECT_EQ(operator new(1, std::align_val_t(2 << 20), std::nothrow), nullptr);
  EXPECT_EQ(ReallocUnchecked(kept, g_huge), nullptr);
  EXPECT_EQ(AlignedReallocUnchecked(kept, g_huge, 64), nullptr);
  // The failed reallocations have left the block alone: its 8 requested bytes still have a slot of
  // 16.
  EXPECT_EQ(malloc_usable_size(kept), 16u);
  EXPECT_EQ(realloc(kept, g_nothing), nullptr) << "which is no failure";
}

TEST(ShimTest, MeasuresOnlyWhatItHasAllocated) {
  void* const ours = malloc(17);
  void* const foreign = __libc_malloc(17);
  // The start of a pool lies in the heap's address range, but belongs to no allocation.
  // `SizeEstimate` returns 1 for it.
  void* const nobodys = PointerTo(PoolSpace::Base(PoolHandle::kBrp));
  for (const auto& [pointer, size] : {std::pair(ours, 32), {foreign, 0}, {nobodys, 1}})
    EXPECT_EQ(malloc_usable_size(pointer), size);
  free(foreign);
  free(ours);
}

TEST(ShimTest, AlignedReallocationKeepsContentsAndAlignment) {
  void* memory = memset(AlignedAllocUnchecked(100, 128), 7, 100);
  memory = AlignedReallocUnchecked(memory, 5000, 1024);
  EXPECT_EQ(AddressOf(memory) % 1024, 0u);
  EXPECT_TRUE(IsFilledWith(memory, 100, 7));
  // Also frees the block, so the test needs no `free`.
  EXPECT_EQ(AlignedReallocUnchecked(memory, 0, 1024), nullptr);
}

TEST(ShimTest, BatchesAreAllocatedAndFreedWhole) {
  const size_t before = MallocPartition().allocated_bytes();
  void* slots[3] = {};
  EXPECT_EQ(kDispatchChain.head->batch_allocate(64, slots, 3), 3u);
  EXPECT_EQ(MallocPartition().allocated_bytes(), before + 3 * 64);
  kDispatchChain.head->batch_free(slots, 3);
  EXPECT_EQ(MallocPartition().allocated_bytes(), before);
}

TEST(ShimTest, AnIdleProcessGivesEmptySpansBack) {
  // Sets the baseline, so that memory left over from earlier tests doesn't distort the comparison.
  ReturnUnusedMemory();
  const size_t committed = MallocPartition().committed_bytes();
  free(malloc(512 << 10));
  // The freed span stays committed, because the partition keeps empty spans until
  // `ReturnUnusedMemory` is called.
  EXPECT_EQ(MallocPartition().committed_bytes(), committed + (512 << 10));
  ReturnUnusedMemory();
  EXPECT_EQ(MallocPartition().committed_bytes(), committed);
}

void UseEveryLock() {
  // The sizes lie far apart, so that the requests take different paths through the heap.
  for (const size_t size : {10, 100 << 10, 3 << 20}) free(malloc(size));
  ThreadStackRegistry::Instance().Register(CurrentStackAddress());
  ThreadStackRegistry::Instance().Unregister();
  PartitionRandom::Next();
}

TEST(ShimTest, TheChildOfAForkCanAllocateWhateverOtherThreadsWereDoing) {
  // Allocates in all three phases of a fork. This would deadlock if the heap's own handlers held
  // the locks at that time.
  const auto handler = [] { free(malloc(1)); };
  pthread_atfork(handler, handler, handler);
  std::atomic<bool> done = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      while (!done) UseEveryLock();
    });
  }
  int status = 0;
  for (int i = 0; i < 100 && status == 0; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // If a lock were still held in the child, it would wait forever. The alarm kills it instead,
      // which makes `status` nonzero and ends the loop.
      alarm(60);
      UseEveryLock();
      std::thread(UseEveryLock).join();
      // Skips the exit handlers and the rest of the test run, which belong to the parent.
      _exit(0);
    }
    waitpid(child, &status, 0);
  }
  done = true;
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(status, 0);
}

TEST(ShimDeathTest, RunningOutOfMemoryEndsTheProcessWithAReport) {
  const auto exhaust = [] {
    // With 64 MiB of data allowed, the request for 128 MiB must fail. These are the 134217728
    // bytes in the expected report.
    const rlimit limit = {64 << 20, 64 << 20};
    setrlimit(RLIMIT_DATA, &limit);
    free(malloc(128 << 20));
  };
  EXPECT_DEATH((ShowReportOnTrap(), exhaust()),
               "va_size=.* alloc=.* commit=.* size=134217728 oom_size=134217728 end");
  EXPECT_DEATH((ShowReportOnTrap(), operator delete(operator new(g_huge))),
               "oom_size=18446744073709551615 end");
  // Calls the table directly, since `calloc` would refuse the overflow itself. `Product` ends the
  // process before anything is allocated, so the report has no sizes.
  EXPECT_DEATH((ShowReportOnTrap(), kDispatchChain.head->allocate_zeroed(g_huge / 2 + 2, 2)),
               "^end");
}

}  // namespace
}  // namespace partition_arena
