/*
 * Exercises shared memory regions against the real kernel, within one process and across two. In
 * the two-process test, the parent passes a read-only descriptor to a child under a fixed number,
 * and two pipes decide who acts when. The tests of `Take` build raw memfds with a chosen size,
 * seals and access mode, so that a descriptor can contradict what is claimed about it. The limit
 * test needs a process without other live mappings, because the limit counts them together.
 */
#include "base/shared_memory/shared_memory.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "base/shared_memory/typed_regions.h"
#include "base/system/sys_info.h"
#include "testing/child.h"

namespace base {
namespace {

using Region = PlatformSharedMemoryRegion;
using Mode = PlatformSharedMemoryRegion::Mode;

constexpr int kRegionFd = 3, kReadyFd = 4, kGoFd = 5;

// Tries all ways to get write access to the memory through this descriptor. Returns whether all of
// them fail.
bool IsReadOnly(int fd) {
  const std::string link = "/proc/self/fd/" + std::to_string(fd);
  // Opening the link makes a new open file with its own access mode. A descriptor that was merely
  // opened with O_RDONLY is found out here, because the second one can write unless the memory
  // itself is sealed.
  const ScopedFD reopened(open(link.c_str(), O_RDWR | O_CLOEXEC));
  for (const int any : {fd, reopened.get()}) {
    if (mmap(nullptr, 1, PROT_READ | PROT_WRITE, MAP_SHARED, any, 0) != MAP_FAILED) return false;
    if (pwrite(any, "x", 1, 0) == 1) return false;
    // A read-only mapping can be upgraded later if the file behind it allows writing, so a refused
    // writable mapping doesn't prove enough.
    void* const readable = mmap(nullptr, 1, PROT_READ, MAP_SHARED, any, 0);
    if (mprotect(readable, 1, PROT_READ | PROT_WRITE) == 0) return false;
  }
  return true;
}

// Returns a different code for each step that fails. `IsReadOnly` runs before `Take` gets the
// descriptor, so it judges the descriptor even if `Take` would refuse it.
TEST_CHILD(ReadLive) {
  if (!IsReadOnly(kRegionFd)) return 1;
  const Region region =
      Region::Take(ScopedFD(kRegionFd), Mode::kReadOnly, 5000, UnguessableToken::Create());
  const SharedMemoryMapping mapping = region.Map();
  if (!mapping.IsValid() || mapping.memory()[4999] != 'a') return 2;
  char byte = 0;
  // The first byte tells the parent that 'a' was seen. The read then blocks until the parent has
  // stored 'b', so the last check can't run too early.
  if (write(kReadyFd, &byte, 1) != 1 || read(kGoFd, &byte, 1) != 1) return 3;
  return mapping.memory()[4999] == 'b' ? 0 : 4;
}

TEST(SharedMemoryTest, ChildSeesChangesButCanMakeNone) {
  Region region = Region::CreateWritable(5000);
  const SharedMemoryMapping mapping = region.Map();
  ASSERT_TRUE(mapping.IsValid() && mapping.memory().size() == 5000);
  mapping.memory()[4999] = 'a';
  ASSERT_TRUE(region.ConvertToReadOnly());

  Pipe ready, go;
  const ScopedFD region_fd = region.TakeDescriptor();
  testing::Child child("ReadLive", {},
                       {.fds = {{region_fd.get(), kRegionFd},
                                {ready.write_end.get(), kReadyFd},
                                {go.read_end.get(), kGoFd}}});
  // The parent closes its copies of the child's ends. Otherwise the read below would wait forever
  // if the child exited before it wrote; now it returns 0 and the expectation fails.
  ready.write_end.reset();
  go.read_end.reset();
  char byte = 0;
  EXPECT_EQ(read(ready.read_end.get(), &byte, 1), 1);
  mapping.memory()[4999] = 'b';
  EXPECT_EQ(write(go.write_end.get(), &byte, 1), 1);
  EXPECT_EQ(child.Wait(), 0);
}

TEST(SharedMemoryTest, AMappingThatWasMovedFromHoldsNothing) {
  const Region region = Region::CreateWritable(100);
  SharedMemoryMapping from = region.Map(), to = region.Map();
  // `to` already has a mapping. The assignment swaps it into a temporary, whose destructor unmaps
  // it.
  to = std::move(from);
  EXPECT_TRUE(to.IsValid());
  EXPECT_FALSE(from.IsValid());
}

// Makes memory of `size` bytes with these seals. memfd_create gives read-write descriptors, so the
// memory is opened again through /proc to choose the access mode. The new descriptor keeps the
// memory alive after `memory` is closed.
ScopedFD Memory(uint64_t size, int seals, int flags = O_RDWR) {
  const ScopedFD memory(memfd_create("test", MFD_CLOEXEC | MFD_ALLOW_SEALING));
  EXPECT_EQ(ftruncate(memory.get(), static_cast<off_t>(size)), 0);
  // The size is set before the seals: with F_SEAL_GROW in place, growing from 0 to 100 bytes would
  // fail.
  EXPECT_EQ(fcntl(memory.get(), F_ADD_SEALS, seals), 0);
  const std::string link = "/proc/self/fd/" + std::to_string(memory.get());
  return ScopedFD(open(link.c_str(), flags | O_CLOEXEC));
}

// Returns memory with huge pages, or an invalid descriptor if the kernel has none.
ScopedFD HugePages(int seals) {
  ScopedFD memory(memfd_create("test", MFD_CLOEXEC | MFD_ALLOW_SEALING | MFD_HUGETLB));
  // The size must be a multiple of the huge page size, which 1 GiB is for pages of 2 MiB and of 1
  // GiB. If memfd_create failed, ftruncate fails too, so this covers both.
  const bool is_made = ftruncate(memory.get(), 1 << 30) == 0;
  return is_made && fcntl(memory.get(), F_ADD_SEALS, seals) == 0 ? std::move(memory) : ScopedFD();
}

TEST(SharedMemoryTest, RefusesRegionsThatAreNotWhatTheyClaim) {
  constexpr int kFixed = F_SEAL_SHRINK | F_SEAL_GROW;
  const struct {
    const char* name;
    ScopedFD fd;
    Mode mode;
    uint64_t size;
    bool good;
  } kCases[] = {
      {"read-only", Memory(100, kFixed | F_SEAL_FUTURE_WRITE), Mode::kReadOnly, 100, true},
      {"writable", Memory(100, kFixed), Mode::kWritable, 100, true},
      {"unsafe", Memory(100, kFixed), Mode::kUnsafe, 99, true},
      {"none", ScopedFD(), Mode::kUnsafe, 100, false},
      {"too short", Memory(100, kFixed), Mode::kUnsafe, 101, false},
      {"empty", Memory(0, kFixed), Mode::kUnsafe, 0, false},
      {"too large", Memory(uint64_t{1} << 31, kFixed), Mode::kUnsafe, uint64_t{1} << 31, false},
      {"can shrink", Memory(100, F_SEAL_GROW), Mode::kUnsafe, 100, false},
      {"still writable", Memory(100, kFixed), Mode::kReadOnly, 100, false},
      {"not writable", Memory(100, kFixed | F_SEAL_FUTURE_WRITE), Mode::kWritable, 100, false},
      {"opened for reading", Memory(100, kFixed, O_RDONLY), Mode::kUnsafe, 100, false},
      {"huge pages", HugePages(kFixed), Mode::kUnsafe, 100, false},
      {"file", ScopedFD(open("/proc/self/exe", O_RDONLY | O_CLOEXEC)), Mode::kReadOnly, 9, false},
  };
  for (const auto& [name, fd, mode, size, good] : kCases) {
    // `Take` consumes its descriptor but the table is const, so it gets a duplicate. For "none",
    // fcntl fails and returns -1.
    const Region region = Region::Take(ScopedFD(fcntl(fd.get(), F_DUPFD_CLOEXEC, 0)), mode, size,
                                       UnguessableToken::Create());
    EXPECT_EQ(region.IsValid(), good) << name;
    EXPECT_EQ(region.Map().IsValid(), good) << name;
  }
}

TEST(SharedMemoryTest, MapsPartsOfARegion) {
  const Region region = Region::CreateUnsafe(2 * GetPageSize());
  const Region duplicate = region.Duplicate();
  EXPECT_EQ(duplicate.guid(), region.guid());
  const SharedMemoryMapping whole = region.Map();
  // 251 doesn't divide the page size, so equal places in the two pages hold different values. With
  // pages of 4096 bytes, byte 5000 holds 231 and byte 904 holds 151, so mapping the wrong page is
  // noticed.
  for (size_t i = 0; i < whole.memory().size(); ++i)
    whole.memory()[i] = static_cast<uint8_t>(i % 251);

  const uint64_t size = region.size();
  // UINT64_MAX + 2 wraps around to 1, which would pass a plain comparison of the part's end with
  // the region's size. For `size + 1`, subtracting the offset from the size would wrap instead.
  const struct {
    uint64_t offset, size;
    bool valid;
  } kCases[] = {{0, size, true},        {5000, 10, true},       {size - 1, 1, true},
                {0, 0, false},          {size, 1, false},       {1, size, false},
                {UINT64_MAX, 2, false}, {2, UINT64_MAX, false}, {size + 1, 0, false}};
  for (const auto& [offset, part, valid] : kCases) {
    const SharedMemoryMapping mapping = duplicate.MapAt(offset, part);
    ASSERT_EQ(mapping.IsValid(), valid) << offset << " " << part;
    if (!valid) continue;
    EXPECT_EQ(mapping.memory().size(), part);
    EXPECT_EQ(mapping.memory().front(), offset % 251);
  }
}

TEST(SharedMemoryTest, LimitsWhatIsMappedAtOnce) {
  EXPECT_FALSE(Region::CreateUnsafe(0).IsValid());
  EXPECT_FALSE(Region::CreateUnsafe(Region::kMaxSize + 1).IsValid());
  const Region region = Region::CreateUnsafe(Region::kMaxSize);
  std::vector<SharedMemoryMapping> mappings;
  // Mappings count in whole pages, so 2 GiB - 1 bytes take 2 GiB. Fifteen make 30 GiB; the
  // sixteenth would reach 32 GiB, so it is invalid and ends the loop.
  while (mappings.size() < 20 && (mappings.empty() || mappings.back().IsValid()))
    mappings.push_back(region.Map());
  EXPECT_EQ(mappings.size(), 16u);
  mappings.clear();
  EXPECT_TRUE(region.Map().IsValid());
}

TEST(SharedMemoryDeathTest, WritableRegionsHaveOneOwner) {
  EXPECT_DEATH(Region::CreateWritable(1).Duplicate(), "Check failed");
  Region region = Region::CreateWritable(1);
  EXPECT_TRUE(region.ConvertToUnsafe());
  // EXPECT_DEATH runs its statement in a child process, so `region` is still valid for the next
  // line.
  EXPECT_DEATH(region.ConvertToUnsafe(), "Check failed");
  EXPECT_DEATH(region.ConvertToReadOnly(), "Check failed");
  // An empty region has the mode `kReadOnly`, yet converting it must return false, so validity has
  // to be checked before the mode.
  Region none;
  EXPECT_FALSE(none.ConvertToReadOnly() || none.ConvertToUnsafe() || none.Duplicate().IsValid());
}

TEST(SharedMemoryTest, SaysWhyADescriptorIsRefused) {
  using Error = Region::TakeError;
  const auto take = [](ScopedFD fd, Mode mode, uint64_t size) {
    return Region::TakeOrFail(std::move(fd), mode, size, UnguessableToken::Create());
  };
  const auto writable = [] { return Region::CreateUnsafe(100).TakeDescriptor(); };
  // This starts from a writable region because converting an unsafe one would terminate the
  // process.
  Region read_only = Region::CreateWritable(100);
  ASSERT_TRUE(read_only.ConvertToReadOnly());

  EXPECT_EQ(take(writable(), Mode::kReadOnly, 100).error(), Error::kNotReadOnly);
  EXPECT_EQ(take(read_only.TakeDescriptor(), Mode::kUnsafe, 100).error(), Error::kNotWritable);
  EXPECT_EQ(take(writable(), Mode::kUnsafe, 101).error(), Error::kNoSuchMemory);
  EXPECT_FALSE(take(writable(), Mode::kUnsafe, 0).value().IsValid());
  EXPECT_FALSE(take(ScopedFD(), Mode::kUnsafe, 100).value().IsValid());
}

TEST(SharedMemoryTest, TypedRegionsKeepToTheirMode) {
  const auto unsafe = UnsafeSharedMemoryRegion::Create(10);
  unsafe.Map().memory()[9] = 'x';
  UnsafeSharedMemoryRegion copy = unsafe.Duplicate();
  EXPECT_EQ(copy.guid(), unsafe.guid());
  EXPECT_EQ(copy.MapAt(9, 1).memory()[0], 'x');
  EXPECT_EQ(TakePlatformSharedMemoryRegion(std::move(copy)).mode(), Mode::kUnsafe);
  EXPECT_TRUE(
      TakePlatformSharedMemoryRegion(WritableSharedMemoryRegion::Create(10)).ConvertToReadOnly());
  EXPECT_DEATH(WritableSharedMemoryRegion{Region::CreateUnsafe(10)}, "");
}

TEST(SharedMemoryTest, AMappingGoesBackToTheMapperThatMadeIt) {
  struct Mapper final : SharedMemoryMapper {
    uint8_t* Map(int fd, bool writable, uint64_t offset, size_t size) override {
      EXPECT_TRUE(writable);
      void* const start =
          mmap(nullptr, size, PROT_READ, MAP_SHARED, fd, static_cast<off_t>(offset));
      mapped = {static_cast<uint8_t*>(start), size};
      return mapped.data();
    }
    void Unmap(std::span<uint8_t> pages) override {
      // `Unmap` has to get back the whole span that `Map` returned, not just the part that was
      // requested.
      EXPECT_TRUE(pages.data() == mapped.data() && pages.size() == mapped.size());
      munmap(pages.data(), std::exchange(mapped, {}).size());
    }
    std::span<uint8_t> mapped;
  } mapper;
  const Region region = Region::CreateUnsafe(2 * GetPageSize());
  SharedMemoryMapping mapping = region.Map();
  mapping.memory()[GetPageSize() + 7] = 'x';
  // The old mapping was made without a mapper. It is released after the new one exists, and if it
  // went to `mapper`, the check in `Unmap` would see the wrong pages.
  mapping = region.MapAt(GetPageSize() + 7, 3, &mapper);
  // The offset is rounded down to the page, so the mapper gets 7 + 3 = 10 bytes, and `memory()`
  // begins 7 bytes after their start.
  EXPECT_EQ(mapper.mapped.size(), 10u);
  EXPECT_EQ(mapping.memory()[0], 'x');
  mapping = {};
  EXPECT_TRUE(mapper.mapped.empty());
}

}  // namespace
}  // namespace base
