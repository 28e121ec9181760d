/*
 * Tests the binary format of pickles and an allocator that keeps records in one block of memory.
 * The fixture owns that memory as 32-bit words, so a test can compare raw headers, damage single
 * fields and open the same memory again in another mode. A record has a header of 16 bytes,
 * followed by its data, and its offset in the segment serves as its reference. The last test uses
 * a mapped file instead, and checks the calls that `g_flushes` has collected.
 */
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <map>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/diagnostics/check_error.h"
#include "base/files/memory_mapped_file.h"
#include "base/metrics/storage/persistent_memory_allocator.h"
#include "base/metrics/storage/pickle.h"
#include "base/strings/string_number_conversions.h"
#include "testing/file_fixture.h"

// The lengths and flags of all calls of `msync`, which the function below replaces.
static std::vector<std::pair<size_t, int>> g_flushes;

// C linkage gives this function the same symbol as the library's `msync`. Nothing is flushed, and
// 0 reports success.
extern "C" int msync(void*, size_t length, int flags) {
  g_flushes.emplace_back(length, flags);
  return 0;
}

namespace base {
namespace {

using enum PersistentMemoryAllocator::AccessMode;

TEST(PickleTest, WritesPaddedValuesAndReadsThemBack) {
  Pickle pickle;
  EXPECT_EQ(HexEncode(pickle.bytes()), "00000000");
  pickle.WriteInt(7);
  pickle.WriteData("ab");
  // The header says 12: four bytes for the number, four for the length, and four for "ab" with its
  // padding.
  EXPECT_EQ(HexEncode(pickle.bytes()), "0C000000070000000200000061620000");
  pickle.WriteBool(true);
  pickle.WriteInt64(-(int64_t{1} << 40));

  PickleIterator reader(pickle.bytes());
  int32_t number = 0;
  int64_t wide = 0;
  bool truth = false;
  std::string_view data;
  ASSERT_TRUE(reader.ReadInt(&number) && reader.ReadData(&data) && reader.ReadBool(&truth) &&
              reader.ReadInt64(&wide));
  EXPECT_TRUE(number == 7 && data == "ab" && truth && wide == -(int64_t{1} << 40));
  EXPECT_FALSE(reader.ReadBool(&truth));
}

TEST(PickleTest, GrowsByDoubling) {
  Pickle pickle;
  std::set<size_t> capacities;
  // 1025 numbers take 4100 bytes, just more than 4096. So the last growth is no plain doubling,
  // but gives 8192 - 64.
  for (int i = 0; i < 1025; ++i) {
    pickle.WriteInt(i);
    capacities.insert(pickle.payload_capacity());
  }
  EXPECT_EQ(capacities, (std::set<size_t>{64, 128, 256, 512, 1024, 2048, 4096, 8128}));
}

TEST(PickleTest, NothingIsReadBehindWhatIsMalformed) {
  // The first four have a bad header: too few bytes, a length of 12 before 8 bytes, a huge length,
  // and 13 bytes of which 5 would precede the payload. In the last two, the data claims 5 or -1
  // bytes where 4 are left. Those 4 must not be read as a number afterwards.
  for (const char* const hex :
       {"000000", "0C0000000000000000000000", "FCFFFFFF00000000", "08000000000000000000000000",
        "080000000500000061626364", "08000000FFFFFFFF61626364"}) {
    std::vector<uint8_t> bytes;
    ASSERT_TRUE(HexStringToBytes(hex, &bytes));
    PickleIterator reader(bytes);
    std::string_view data;
    int32_t number;
    EXPECT_FALSE(reader.ReadData(&data)) << hex;
    EXPECT_FALSE(reader.ReadInt(&number)) << hex;
  }
}

class SegmentTest : public testing::Test {
 protected:
  static constexpr size_t kSize = 1 << 16;
  // The offsets of some fields in the segment's header.
  static constexpr size_t kInitialized = 0, kStoredSize = 4, kPageSize = 8, kVersion = 12,
                          kFlags = 36, kFree = 40, kTail = 44, kQueue = 48;
  // The offsets of some fields in a record's header.
  static constexpr size_t kCookie = 4, kType = 8, kNext = 12;

  PersistentMemoryAllocator Open(PersistentMemoryAllocator::AccessMode mode = kReadWrite,
                                 size_t page_size = 0, std::string_view name = "") {
    // Allocators from several calls share the memory, so a later one sees what an earlier one has
    // stored.
    return {{reinterpret_cast<uint8_t*>(words_.data()), kSize}, page_size, 9, name, mode};
  }
  uint32_t& At(size_t offset) { return words_[offset / 4]; }
  std::vector<uint32_t> Words(size_t count) { return {&words_[0], &words_[count]}; }
  void Clear() { words_.assign(words_.size(), 0); }

  static std::vector<RecordRef> Walk(const PersistentMemoryAllocator& allocator, uint32_t type) {
    std::vector<RecordRef> found;
    PersistentMemoryAllocator::RecordIterator iterator(&allocator);
    while (const RecordRef ref = iterator.GetNextOfType(type)) found.push_back(ref);
    return found;
  }

  std::vector<uint32_t> words_ = std::vector<uint32_t>(kSize / 4);
};

TEST_F(SegmentTest, IsInitialisedOnceAndOnlyByWhoMay) {
  EXPECT_TRUE(Open(kReadOnly).IsCorrupt());
  EXPECT_TRUE(Open(kReadWriteExisting).IsCorrupt());
  EXPECT_EQ(Words(32), std::vector<uint32_t>(32));

  EXPECT_FALSE(Open(kReadWrite, 0, "abc").IsCorrupt());
  // A page size of 0 is stored as the segment's size. The queue is empty, so the tail and the
  // queue's last field both hold its own offset, 48. The name needs 16 + 4 bytes, rounded up to
  // 24, so free space starts at 64 + 24 = 88.
  const std::vector<uint32_t> expected = {
      0x408305dc, kSize,      kSize, 3,  9,        0, 64, 0,
      1,          0,          88,    48, 16,       1, 0,  48,  // The header.
      24,         0xc8799269, 0,     0,  0x636261, 0};         // The name.
  EXPECT_EQ(Words(22), expected);
  EXPECT_EQ(Open(kReadWrite, 0, "other").Name(), "abc");

  auto reader = Open(kReadOnly);
  EXPECT_EQ(reader.Allocate(8, 1), 0u);
  EXPECT_FALSE(reader.ChangeType(64, 1, 0));
  reader.MakeIterable(64);
  EXPECT_EQ(Words(22), expected);
}

TEST_F(SegmentTest, AHeaderThatMakesNoSenseMeansCorrupt) {
  // A stored size above the real one is tolerated. The free pointer 56 lies inside the queue's
  // record, and 68 isn't a multiple of eight. Without a name, free space starts at 64, so a cookie
  // there means that the space isn't unused.
  constexpr struct {
    size_t offset;
    uint32_t value;
    bool is_corrupt;
  } kCases[] = {{kVersion, 2, false},     {kVersion, 4, true},       {kPageSize, 0, true},
                {kPageSize, 4096, false}, {kPageSize, 4, true},      {kPageSize, 4088, true},
                {kStoredSize, 0, true},   {kStoredSize, 32, true},   {kStoredSize, ~0u, false},
                {kFree, 0, true},         {kFree, 56, true},         {kFree, 68, true},
                {kVersion, 1, true},      {kTail, 0, true},          {64 + kCookie, 1, true},
                {kInitialized, 0, true},  {kQueue + kNext, 0, true}, {kQueue + kCookie, 0, true}};
  for (const auto& [offset, value, is_corrupt] : kCases) {
    // The flag for corruption stays in the segment, so each case needs fresh memory.
    Clear();
    Open();
    At(offset) = value;
    EXPECT_EQ(Open().Allocate(8, 1) == 0, is_corrupt) << offset << " " << value;
    EXPECT_EQ(At(kFlags), uint32_t{is_corrupt}) << offset << " " << value;
  }
}

TEST_F(SegmentTest, AStoredSizeLimitsALongerSegment) {
  Open(kReadWrite, 4096);
  At(kStoredSize) = 4096;
  auto allocator = Open();
  EXPECT_NE(allocator.Allocate(3000, 1), 0u);
  // The first record ends at 3080. The second needs 3016 bytes, which would fit the memory but not
  // the stored size.
  EXPECT_EQ(allocator.Allocate(3000, 1), 0u);
  EXPECT_TRUE(allocator.IsFull() && !allocator.IsCorrupt());
}

TEST_F(SegmentTest, AFreePointerThatLeavesNoRoomForAHeaderMeansCorrupt) {
  auto allocator = Open(kReadWrite, 4096);
  // This is a multiple of eight, but leaves only 8 bytes of the page, and a header needs 16.
  At(kFree) = 4088;
  EXPECT_EQ(allocator.Allocate(8, 1), 0u);
  EXPECT_TRUE(allocator.IsCorrupt());
}

TEST_F(SegmentTest, ANameEndsWithinItsRecord) {
  const auto allocator = Open(kReadWrite, 0, "abc");
  // The name's data lies between 80 and 88, and the word at 88 is behind the record. The last of
  // the 8 bytes isn't counted as text, so 7 remain.
  At(80) = At(84) = At(88) = 0x78787878;
  EXPECT_EQ(allocator.Name(), "xxxxxxx");
}

TEST_F(SegmentTest, RecordsStayWithinPagesUntilAllAreFull) {
  auto allocator = Open(kReadWrite, 4096);
  size_t usable = 0;
  EXPECT_EQ(allocator.Allocate(1, 1, &usable), 64u);
  EXPECT_EQ(usable, 8u);
  EXPECT_EQ(allocator.Allocate(3960, 1), 88u);
  // The previous record ends at 88 + 3976 = 4064. The new one needs 56 bytes, but the page has 32
  // left. A filler with a cookie of its own covers them.
  EXPECT_EQ(allocator.Allocate(40, 1), 4096u);
  EXPECT_EQ(At(4064), 32u);
  EXPECT_EQ(At(4064 + kCookie), 0x4b594f52u);
  // After this record, the page has only 16 more bytes. They are too few for another record, so
  // this record gets them.
  EXPECT_EQ(allocator.Allocate(4008, 1, &usable), 4152u);
  EXPECT_EQ(usable, 4024u);
  // 4081 bytes and the header make 4097, more than a page. Such requests don't mark the segment as
  // full.
  for (const size_t impossible : {size_t{0}, size_t{4081}, SIZE_MAX})
    EXPECT_EQ(allocator.Allocate(impossible, 1), 0u);
  EXPECT_FALSE(allocator.IsFull());

  while (allocator.Allocate(4000, 1)) continue;
  EXPECT_TRUE(allocator.IsFull());
  // Full means that a request has failed. A record of 4000 bytes leaves 80 on its page, enough for
  // a small one.
  EXPECT_NE(allocator.Allocate(8, 1), 0u);
  EXPECT_FALSE(allocator.IsCorrupt());
}

TEST_F(SegmentTest, OnlyTheRightQuestionFindsARecord) {
  auto allocator = Open();
  const RecordRef ref = allocator.Allocate(16, 5);
  const void* const data = allocator.GetBlockData(ref, 5, 16);
  EXPECT_EQ(data, &At(ref + 16));
  EXPECT_EQ(allocator.GetAsReference(data, 5), ref);
  EXPECT_EQ(allocator.GetAsReference(&ref, 5), 0u);
  EXPECT_FALSE(allocator.GetBlockData(ref, 6, 16));
  for (const size_t size : {size_t{17}, SIZE_MAX})
    EXPECT_FALSE(allocator.GetBlockData(ref, 5, size));
  // In turn: zero, the queue, an unaligned offset, an aligned one inside the record, one without
  // room for a header, and one far outside. None of them marks the segment as corrupt.
  for (const RecordRef wrong : {0u, 48u, ref + 4, ref + 8, uint32_t{kSize - 8}, ~7u})
    EXPECT_FALSE(allocator.GetBlockData(wrong, 0, 1)) << wrong;
  EXPECT_FALSE(allocator.ChangeType(ref, 7, 6));
  EXPECT_TRUE(allocator.ChangeType(ref, 7, 5));
  EXPECT_TRUE(allocator.GetBlockData(ref, 7, 16));
  EXPECT_FALSE(allocator.IsCorrupt());

  // In 32 bits, the end of a record of this size would wrap around: 64 + 0xFFFFFFF8 gives 56.
  At(ref) = ~7u;
  EXPECT_FALSE(allocator.GetBlockData(ref, 7, 16));
  EXPECT_TRUE(Open(kReadOnly).IsCorrupt());
}

TEST_F(SegmentTest, DataIsNoRecordWithoutCookieAndAlignment) {
  auto allocator = Open();
  const RecordRef data = allocator.Allocate(64, 1) + 16;
  At(data) = 24;
  EXPECT_FALSE(allocator.GetBlockData(data, 0, 8));
  At(data + kCookie) = 0xc8799269;
  EXPECT_TRUE(allocator.GetBlockData(data, 0, 8));

  // This is 80 + 28 = 108, a multiple of four but not of eight.
  const RecordRef unaligned = data + 28;
  At(unaligned) = 24;
  At(unaligned + kCookie) = 0xc8799269;
  EXPECT_FALSE(allocator.GetBlockData(unaligned, 0, 8));
}

TEST_F(SegmentTest, TheQueueSurvivesAWriterThatDiedBeforeMovingTheTail) {
  auto allocator = Open();
  const RecordRef a = allocator.Allocate(8, 1), b = allocator.Allocate(8, 1);
  const RecordRef old_tail = At(kTail);
  allocator.MakeIterable(a);
  // Now `a` is linked, but the tail still names the queue's own record. Adding `b` must find `a`
  // behind it and move the tail past it.
  At(kTail) = old_tail;
  allocator.MakeIterable(b);
  EXPECT_EQ(Walk(allocator, 1), (std::vector{a, b}));
  EXPECT_EQ(At(kTail), b);
}

TEST_F(SegmentTest, RecordsAreFoundInOrderAndCirclesEnd) {
  auto allocator = Open();
  const RecordRef a = allocator.Allocate(8, 1), b = allocator.Allocate(8, 1),
                  other = allocator.Allocate(8, 2), late = allocator.Allocate(8, 1);
  for (const RecordRef ref : {b, other, b, a}) allocator.MakeIterable(ref);
  EXPECT_EQ(Walk(Open(kReadOnly), 1), (std::vector{b, a}));

  // `a` was the last record, so this closes a circle. The reader can't write the flag to the
  // segment and keeps the finding to itself. The writer notices when it adds `late`.
  At(a + kNext) = b;
  const auto reader = Open(kReadOnly);
  EXPECT_LT(Walk(reader, 1).size(), 10u);
  EXPECT_TRUE(reader.IsCorrupt());
  EXPECT_FALSE(allocator.IsCorrupt());
  allocator.MakeIterable(late);
  EXPECT_TRUE(allocator.IsCorrupt());
}

TEST_F(SegmentTest, ThreadsShareTheQueueAnIteratorAndDelayedRecords) {
  constexpr size_t kThreads = 4, kRecords = 200;
  auto allocator = Open();
  PersistentMemoryAllocator::RecordIterator iterator(&allocator);
  std::atomic<RecordRef> slots[kRecords] = {};
  std::atomic<size_t> found = 0;
  {
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < kThreads; ++i) {
      threads.emplace_back([&, i] {
        for (auto& slot : slots) {
          const RecordRef ref = allocator.Allocate(8, 1);
          *static_cast<int*>(allocator.GetBlockData(ref, 1, 8)) = 1;
          // The data is written before the record is published, so whoever finds the record must
          // read 1. A missed record makes the sum too small.
          allocator.MakeIterable(ref);
          while (const RecordRef next = iterator.GetNextOfType(1))
            found += (*static_cast<int*>(allocator.GetBlockData(next, 1, 8)))--;
          DelayedPersistentAllocation(&allocator, &slot, 2, kThreads, i).Get()[0] = 1;
        }
      });
    }
  }
  EXPECT_EQ(found, kThreads * kRecords);
  // The threads share a record of four bytes per slot, and each sets the byte at its own index.
  for (const auto& slot : slots) ASSERT_EQ(At(slot + 16), 0x01010101u);
}

TEST_F(SegmentTest, WhoLosesTheRaceForADelayedRecordGivesUpTheirOwn) {
  auto allocator = Open();
  const RecordRef winner = At(kFree);
  const uint32_t type = winner;
  ASSERT_EQ(allocator.Allocate(8, type), winner);
  // Simulates that another process stores `winner` in `slot` while `Get` allocates its own record.
  // For this, `slot` is the type field of the record that `Get` is going to allocate. `Get` finds
  // `slot` empty, and then allocates the record. This writes `type` to `slot`, and `type` is also
  // the reference of `winner`.
  const RecordRef loser = At(kFree);
  auto* const slot = reinterpret_cast<std::atomic<RecordRef>*>(&At(loser + kType));
  EXPECT_EQ(DelayedPersistentAllocation(&allocator, slot, type, 8, 0).Get().data(),
            allocator.GetBlockData(winner, type, 8));
  EXPECT_GT(At(kFree), loser);
  // Type 0 marks the record as given up. Its space isn't returned, as the free pointer shows.
  EXPECT_EQ(At(loser + kType), 0u);
}

TEST_F(SegmentTest, AnUnusableRecordIsReportedOnceTheLocksAreFree) {
  // This is static so that a lambda without captures can fill it. Values are appended, so a second
  // report would turn the name into "abcabc".
  static std::map<std::string, std::string> keys;
  InitializeCrashKeys();
  SetDumpWithoutCrashingFunction([] {
    for (const CrashKeyString* key = CrashKeyString::First(); key; key = key->next())
      for (uint32_t i = 0; i < key->length(); ++i) keys[key->name()] += key->at(i);
  });
  auto allocator = Open(kReadWrite, 0, "abc");
  std::atomic<RecordRef> slots[] = {11, 0xc8799269, 12};
  {
    const ScopedDeferredReports deferred;
    EXPECT_TRUE(DelayedPersistentAllocation(&allocator, &slots[1], 2, 8).Get().empty());
    EXPECT_TRUE(keys.empty());
  }
  SetDumpWithoutCrashingFunction(nullptr);
  EXPECT_EQ(keys["PMA-DBG-name"], "abc");
  EXPECT_EQ(keys["PMA-DBG-block_size"], "unknown");
  EXPECT_EQ(keys["PMA-DBG-ref_value_before"], "11");
  EXPECT_EQ(keys["PMA-DBG-ref_found"], "true");
  for (const CrashKeyString* key = CrashKeyString::First(); key; key = key->next())
    EXPECT_EQ(key->length(), 0u) << key->name();
}

using FileSegmentTest = testing::FileFixture;

TEST_F(FileSegmentTest, FlushesNoMoreThanItHasAndOnlyIfItMayWrite) {
  Write("file", std::string(8192, '\0'));
  g_flushes.clear();
  for (const auto mode : {kReadWrite, kReadOnly}) {
    auto file = std::make_unique<MemoryMappedFile>();
    // The file is mapped for writing in both rounds, so only the allocator's mode can prevent the
    // flushes in the second.
    ASSERT_TRUE(
        file->Initialize(File(Path("file"), File::FLAG_OPEN | File::FLAG_READ | File::FLAG_WRITE),
                         MemoryMappedFile::READ_WRITE));
    FilePersistentMemoryAllocator allocator(std::move(file), 0, 0, "", mode);
    allocator.FlushPartial(100, /*sync=*/false);
    allocator.FlushPartial(1 << 20, /*sync=*/true);
  }
  EXPECT_EQ(g_flushes, (decltype(g_flushes){{100, MS_ASYNC}, {8192, MS_SYNC}}));
}

}  // namespace
}  // namespace base
