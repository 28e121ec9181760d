/*
 * Tests histograms whose samples live in a persistent segment, which is either a vector or a file
 * that processes share. `RecordOneOfEach` leaves known samples in each kind of storage. A new
 * `ScopedRecorder` then starts without these histograms, so opening the same segment again has to
 * import them, and the tests compare the counts. Child processes record into shared files, and one
 * of them is killed. The later tests damage a segment and check that recording still works.
 */
#include <fcntl.h>
#include <signal.h>
#include <string.h>
#include <sys/file.h>

#include <chrono>
#include <list>
#include <string>
#include <thread>
#include <vector>

#include "base/core/scoped_fd.h"
#include "base/diagnostics/check_error.h"
#include "base/hash/metrics_hashes.h"
#include "base/metrics/global_histogram_allocator.h"
#include "base/metrics/histogram.h"
#include "base/metrics/statistics_recorder.h"
#include "base/metrics/storage/pickle.h"
#include "base/strings/string_number_conversions.h"
#include "testing/child.h"
#include "testing/file_fixture.h"
#include "testing/output.h"

namespace base {
namespace {

using Allocator = GlobalHistogramAllocator;
using ScopedRecorder = StatisticsRecorder::ScopedForTesting;

constexpr size_t kFileSize = 1 << 16;

HistogramBase* Find(std::string_view name) {
  return StatisticsRecorder::FindHistogram(HashMetricName(name));
}

// Returns -1 if there is no such histogram, so that a failed import differs from an empty
// histogram.
int32_t CountIn(std::string_view name, int32_t sample) {
  return Find(name) ? Find(name)->SnapshotSamples()->GetCount(sample) : -1;
}

// Records samples in three histograms. "Single" needs only an `AtomicSingleSample`, "Counters"
// needs counters for its buckets, and "Sparse" is a sparse histogram.
void RecordOneOfEach() {
  UmaHistogramBoolean("Single", true);
  for (const int32_t sample : {1, 2}) {
    UmaHistogramExactLinear("Counters", sample, 4);
    UmaHistogramSparse("Sparse", sample);
  }
}

// The allocator works directly in the memory of `segment`, so the vector must live on and must not
// be resized while the allocator is in use.
void UseSegment(std::vector<uint8_t>& segment) {
  Allocator::Set(std::make_unique<PersistentMemoryAllocator>(
      segment, 0, 0, "Test", PersistentMemoryAllocator::AccessMode::kReadWrite));
}

// Creates a histogram straight from the allocator and doesn't register it, so that a test can
// repeat this with the same name. Minimum and maximum are the second and the second to last
// boundary. Returns null if the allocator refuses the boundaries.
std::unique_ptr<HistogramBase> AllocateCustom(const BucketRanges& ranges,
                                              RecordRef* ref = nullptr) {
  return Allocator::Get()->AllocateHistogram(HistogramType::kCustom, "A", HashMetricName("A"),
                                             ranges.range(1), ranges.range(ranges.size() - 2),
                                             &ranges, 0, ref);
}

std::vector<uint8_t> FilledSegment() {
  std::vector<uint8_t> segment(2048);
  // Declared after `segment`, so it ends first, while the memory is still there.
  const ScopedRecorder recorder;
  UseSegment(segment);
  RecordOneOfEach();
  return segment;
}

PersistentHistogramData& RecordOf(std::vector<uint8_t>& segment, std::string_view name) {
  auto* const found =
      static_cast<uint8_t*>(memmem(segment.data(), segment.size(), name.data(), name.size()));
  // The name is the last field and has 20 words of 4 bytes before it, hence 80. This relies on the
  // first match in the segment being the record's own name, and the name must be present.
  return *reinterpret_cast<PersistentHistogramData*>(found - 80);
}

// Records samples in the file argv[0]. The last sample goes to the histogram argv[1]. If argv[1] is
// "Killed", the process then kills itself.
TEST_CHILD(RecordIntoFile) {
  const ScopedRecorder recorder;
  if (!Allocator::CreateWithFile(FilePath(argv[0]), kFileSize, 0, "Test")) return 1;
  for (int i = 0; i < 1000; ++i) RecordOneOfEach();
  UmaHistogramCounts100(argv[1], 7);
  // The signal can't be caught, so no cleanup runs. What the parent finds later must have reached
  // the file through its mapping.
  if (argv[1] == "Killed") raise(SIGKILL);
  return 0;
}

TEST_CHILD(BeginActiveFile) {
  const ScopedRecorder recorder;
  if (!Allocator::CreateWithActiveFileInDir(FilePath(argv[0]), kFileSize, 0, "M")) return 1;
  UmaHistogramBoolean("Runs", true);
  // A count above 1 would mean that another process records into the same file. The exit codes 1
  // and 2 tell a missing file from wrong contents.
  return CountIn("Runs", 1) == 1 && !Allocator::Get()->memory_allocator().IsCorrupt() ? 0 : 2;
}

class PersistenceTest : public testing::FileFixture {
 protected:
  // Returns how often `RecordOneOfEach` was called for the file, or -1 if it was never called.
  int32_t RoundsIn(std::string_view file) {
    // A separate recorder keeps the imported histograms apart from those of the test, and lets the
    // same file be read again later.
    const ScopedRecorder recorder;
    // The size 0 leaves the size to the existing file. The check for existence comes first, so
    // that a missing file is reported as such.
    EXPECT_TRUE(PathExists(Path(file)) && Allocator::CreateWithFile(Path(file), 0, 0, ""));
    const int32_t rounds = CountIn("Single", 1);
    for (const char* const name : {"Counters", "Sparse"})
      EXPECT_TRUE(CountIn(name, 1) == rounds && CountIn(name, 2) == rounds) << name;
    return rounds;
  }

  bool RunWithActiveFile(int rounds) {
    const ScopedRecorder recorder;
    if (!Allocator::CreateWithActiveFileInDir(Path(""), kFileSize, 0, "M")) return false;
    EXPECT_EQ(Allocator::Get()->GetPersistentLocation(), Path("M-active.pma"));
    while (rounds-- > 0) RecordOneOfEach();
    return true;
  }

  const ScopedRecorder recorder_;
};

TEST_F(PersistenceTest, RecordsHaveTheirLayoutAndShareTheirBoundaries) {
  std::vector<uint8_t> segment(2048);
  UmaHistogramBoolean("Early", true);
  UseSegment(segment);
  UmaHistogramExactLinear("Abc", 1, 2);
  UmaHistogramBoolean("Other", true);
  // "Early" existed before the segment was set, so it stays on the heap, and the allocator counts
  // it as one early histogram.
  EXPECT_EQ(CountIn("UMA.PersistentAllocator.EarlyHistograms.Test", 1), 1);
  EXPECT_EQ(StatisticsRecorder::GetHistograms(/*include_persistent=*/false),
            std::vector{Find("Early")});

  const auto* const words = reinterpret_cast<const uint32_t*>(&RecordOf(segment, "Abc"));
  // "Other" has the same boundaries as "Abc", so both records must refer to the same stored copy.
  const uint32_t ranges = RecordOf(segment, "Other").ranges_ref;
  const uint64_t hash = HashMetricName("Abc");
  const auto low = static_cast<uint32_t>(hash), high = static_cast<uint32_t>(hash >> 32);
  // A header of 16 bytes precedes the 88 bytes of data, which makes 104.
  EXPECT_EQ(words[-4], 104u);
  EXPECT_EQ(words[-2], 0xf1645913u);
  // The fields of the `PersistentHistogramData`, as 32-bit words.
  EXPECT_EQ(
      std::vector(words, words + 22),
      (std::vector<uint32_t>{1,        0x41, 1, 2, 3, ranges,  0x3EB2A456, 0,  // The description.
                             low,      high, 1, 0, 1, 0x10001,                 // Unlogged.
                             low,      high, 0, 0, 0, 0,                       // Logged.
                             0x636241, 0}));
}

TEST_F(PersistenceTest, ProcessesRecordIntoOneFileAndMayBeKilled) {
  ASSERT_TRUE(RunWithActiveFile(1));
  const FilePath file = Path("M-active.pma");
  testing::Child killed("RecordIntoFile", {file.value(), "Killed"});
  testing::Child spared("RecordIntoFile", {file.value(), "Spared"});
  EXPECT_EQ(killed.Wait(), -SIGKILL);
  EXPECT_EQ(spared.Wait(), 0);

  // One round comes from this process and 1000 from each child, so the killed one lost nothing.
  EXPECT_EQ(RoundsIn("M-active.pma"), 2001);
  ASSERT_TRUE(Allocator::CreateWithFile(file, 0, 0, ""));
  EXPECT_EQ(CountIn("Killed", 7), 1);
  EXPECT_EQ(CountIn("Spared", 7), 1);
}

TEST_F(PersistenceTest, EachRunMovesTheLastAsideAndTakesASpareFile) {
  ASSERT_TRUE(RunWithActiveFile(1));
  EXPECT_EQ(GetFileSize(Path("M-active.pma")), kFileSize);
  // The first run found no active file to move aside.
  EXPECT_FALSE(PathExists(Path("M.pma")));
  ASSERT_TRUE(RunWithActiveFile(2));
  EXPECT_EQ(RoundsIn("M.pma"), 1);
  EXPECT_EQ(RoundsIn("M-active.pma"), 2);

  ASSERT_TRUE(Move(Path("M-active.pma"), Path("M-spare.pma")));
  ASSERT_TRUE(RunWithActiveFile(3));
  // The spare file still held the two rounds of the previous run, and the three new ones were
  // added to them.
  EXPECT_EQ(RoundsIn("M-active.pma"), 5);
  // There was no active file to take the place of `M.pma`, yet the older `M.pma` had to go as
  // well.
  EXPECT_FALSE(PathExists(Path("M.pma")) || PathExists(Path("M-spare.pma")));

  // A directory that isn't empty can't be replaced by moving a file, so the run must fail and
  // leave the active file as it was.
  ASSERT_TRUE(CreateDirectory(Path("M.pma/in the way")));
  EXPECT_FALSE(RunWithActiveFile(1));
  EXPECT_EQ(RoundsIn("M-active.pma"), 5);
}

TEST_F(PersistenceTest, NothingIsWrittenThroughALink) {
  // A file of zeros in the right size could serve as a new segment, so only the link itself can be
  // the reason to refuse it.
  const std::string zeros(kFileSize, '\0');
  Write("target", zeros);
  ASSERT_TRUE(CreateSymbolicLink(Path("target"), Path("M-spare.pma")));
  ASSERT_TRUE(CreateSymbolicLink(Path("target"), Path("link")));
  ASSERT_TRUE(RunWithActiveFile(1));
  EXPECT_EQ(RoundsIn("M-active.pma"), 1);
  EXPECT_FALSE(Allocator::CreateWithFile(Path("link"), kFileSize, 0, "M"));
  EXPECT_TRUE(Read("target") == zeros);
}

TEST_F(PersistenceTest, ManyProcessesBeginAtOnceAndEachHasItsOwnFile) {
  // A list, since its elements never move when more are added. All children are started before the
  // first wait, so that their runs overlap.
  std::list<testing::Child> children;
  for (int i = 0; i < 20; ++i)
    children.emplace_back("BeginActiveFile", std::vector{Path("").value()});
  for (testing::Child& child : children) EXPECT_EQ(child.Wait(), 0);
}

TEST_F(PersistenceTest, NoFileIsMovedWhileAnotherHasTheDirectory) {
  Write("M-active.pma", "being made");
  // A lock taken with `flock` belongs to the opened file, not to the process. So it also holds off
  // another thread that opens the directory itself.
  const ScopedFD directory(open(Path("").value().c_str(), O_RDONLY | O_CLOEXEC));
  ASSERT_EQ(flock(directory.get(), LOCK_EX), 0);
  std::jthread second(
      [&] { EXPECT_TRUE(Allocator::CreateWithActiveFileInDir(Path(""), kFileSize, 0, "M")); });
  // Gives the second thread time to move the file. The second thread must not move it while this
  // thread holds the lock of the directory.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_FALSE(PathExists(Path("M.pma")));
  EXPECT_EQ(flock(directory.get(), LOCK_UN), 0);
  second.join();
  // The file was moved aside whole once the directory was free.
  EXPECT_EQ(Read("M.pma"), "being made");
}

TEST_F(PersistenceTest, AFullDiskLeavesNoFileAndTheHistogramsOnTheHeap) {
  const testing::SmallDisk disk(Path("disk"));
  if (!disk.is_mounted()) GTEST_SKIP() << "mounting is forbidden here";
  EXPECT_FALSE(Allocator::CreateWithActiveFileInDir(Path("disk"), 1 << 20, 0, "M"));
  // The failed attempt must not leave a partial file behind, which a later run would take for the
  // last one.
  EXPECT_FALSE(PathExists(Path("disk/M-active.pma")));
  RecordOneOfEach();
  EXPECT_EQ(CountIn("Counters", 2), 1);
}

TEST_F(PersistenceTest, FilesOfUnusableSizesAreRefused) {
  // Other tests use segments of 2048 bytes, so 4099 is not refused for being too small.
  for (const size_t size : {0, 56, 4099}) {
    Write("old", std::string(size, '\0'));
    EXPECT_FALSE(Allocator::CreateWithFile(Path("old"), kFileSize, 0, "Test")) << size;
    EXPECT_FALSE(Allocator::CreateWithFile(Path("new"), size, 0, "Test")) << size;
    EXPECT_TRUE(PathExists(Path("old")) && !PathExists(Path("new"))) << size;
  }
  EXPECT_FALSE(Allocator::Get());
}

TEST_F(PersistenceTest, AnImportStopsAtARecordThatIsNotSoundAndTheNextGoesOn) {
  using Data = PersistentHistogramData;
  using Damage = void (*)(Data&);
  // Each function spoils one thing in the record of "Single". In `name[7]`, it is a byte behind
  // the terminator of the name.
  constexpr Damage kDamages[] = {
      [](Data& data) { data.name[0] = 'X'; },
      [](Data& data) { data.name[7] = 'X'; },
      [](Data& data) {
        data.name[0] = '\0';
        // Both ids are made to agree with the changed name, so that the record can't be refused
        // for a wrong hash.
        data.samples_metadata.id = data.logged_metadata.id = HashMetricName("");
      },
      [](Data& data) { ++data.logged_metadata.id; },
      [](Data& data) { data.histogram_type = HistogramType::kSparse; },
      [](Data& data) { data.histogram_type = HistogramType::kDummy; },
      [](Data& data) { ++data.minimum; },
      [](Data& data) { ++data.maximum; },
      [](Data& data) { ++data.ranges_checksum; },
      [](Data& data) { data.bucket_count = UINT32_MAX; },
      [](Data& data) { data.counts_ref = data.ranges_ref.load(); },
  };
  for (const Damage& damage : kDamages) {
    SCOPED_TRACE(&damage - kDamages);
    std::vector<uint8_t> segment = FilledSegment();
    damage(RecordOf(segment, "Single"));
    const ScopedRecorder recorder;
    UseSegment(segment);
    // The order of these checks matters. The first import stops at the damaged record and yields
    // nothing, and the next lookup continues behind it and finds "Counters".
    EXPECT_TRUE(StatisticsRecorder::GetHistograms().empty());
    EXPECT_EQ(CountIn("Counters", 2), 1);
    EXPECT_FALSE(Find("Single"));
  }
}

TEST_F(PersistenceTest, BoundariesThatLeaveSamplesOutAreNotUsed) {
  std::vector<uint8_t> segment(2048);
  UseSegment(segment);
  // Boundaries must run from 0 to `INT32_MAX`, or some samples would have no bucket: with {0, 1,
  // 2, 3} a sample of 5, and with {1, 2, 3, INT32_MAX} a sample of 0. With {0, INT32_MAX}, the
  // minimum would be `INT32_MAX` and the maximum 0.
  const std::pair<std::vector<int32_t>, bool> kCases[] = {{{0, 1, 2, INT32_MAX}, true},
                                                          {{0, 1, 2, 3}, false},
                                                          {{1, 2, 3, INT32_MAX}, false},
                                                          {{0, INT32_MAX}, false}};
  for (const auto& [values, is_usable] : kCases)
    EXPECT_EQ(AllocateCustom(BucketRanges(values)) != nullptr, is_usable) << values[1];
  EXPECT_FALSE(AllocateCustom(BucketRanges(4))) << "only zeros, also as the checksum";
}

TEST_F(PersistenceTest, BoundariesAreNotTakenFromARecordThatHoldsOthers) {
  std::vector<uint8_t> segment(2048);
  UseSegment(segment);
  const BucketRanges stored({0, 1, 2, INT32_MAX}), of_another_segment({0, 3, 9, INT32_MAX});
  ASSERT_TRUE(AllocateCustom(stored));
  // The reference now points to a record that holds 1 and 2 instead of 3 and 9. The allocator must
  // compare the values before it uses that record.
  of_another_segment.set_persistent_reference(stored.persistent_reference());
  const auto histogram = AllocateCustom(of_another_segment);
  ASSERT_TRUE(histogram);

  Pickle pickle;
  histogram->SerializeInfoImpl(&pickle);
  EXPECT_EQ(pickle.bytes().size(), 40u);
  // The histogram describes itself with its own inner boundaries, 3 and 9.
  EXPECT_EQ(HexEncode(pickle.bytes().last(8)), "0300000009000000");
}

TEST_F(PersistenceTest, TheRecordOfADuplicateIsGivenUp) {
  std::vector<uint8_t> segment(2048);
  UseSegment(segment);
  for (const bool registered : {false, true}) {
    RecordRef ref = 0;
    ASSERT_TRUE(AllocateCustom(BucketRanges({0, 1, 2, INT32_MAX}), &ref));
    Allocator::Get()->FinalizeHistogram(ref, registered);
    // A record that is given up can't be turned into a histogram again, so no other process would
    // import it.
    EXPECT_EQ(Allocator::Get()->GetHistogram(ref) != nullptr, registered);
  }
}

TEST_F(PersistenceTest, ASegmentWithANameGetsAHistogramForItsUsage) {
  std::vector<uint8_t> segment(2048);
  UseSegment(segment);
  Allocator::Get()->CreateTrackingHistograms("");
  // Without a name for the segment, no usage histogram is created.
  EXPECT_EQ(StatisticsRecorder::GetHistogramCount(), 0u);
  Allocator::Get()->CreateTrackingHistograms("Test");
  const HistogramBase* const usage = Find("UMA.PersistentAllocator.Test.UsedPct");
  ASSERT_TRUE(usage);
  EXPECT_TRUE(usage->HasConstructionArguments(1, 101, 21));
  EXPECT_EQ(Allocator::Get()->memory_allocator().usage_histogram(), usage);
}

TEST_F(PersistenceTest, ImportsOfManyHistogramsDoNotNest) {
  constexpr int kHistograms = 20'000;
  std::vector<uint8_t> segment(4 << 20);
  {
    const ScopedRecorder recorder;
    UseSegment(segment);
    // Each name gets both false and true, so its samples lie in two buckets and need counters in
    // the segment.
    for (int i = 0; i < 2 * kHistograms; ++i)
      UmaHistogramBoolean(std::to_string(i / 2).c_str(), i % 2);
  }
  UseSegment(segment);
  // Each import of existing counters records a sample of its own. If this started the import of
  // the next histogram, the calls would nest 20,000 deep and could exhaust the stack.
  EXPECT_EQ(CountIn("UMA.PersistentHistograms.MountExistingCountsStorageResult", 0), kHistograms);
}

TEST_F(PersistenceTest, AReportThatFailsToBeCountedEnds) {
  constexpr char kStatus[] = "Stability.DumpWithoutCrashingStatus";
  std::vector<uint8_t> segment(2048);
  UseSegment(segment);
  UmaHistogramExactLinear(kStatus, 1, 2);
  UmaHistogramBoolean("Other", true);
  // Both histograms have only one sample so far, which needs no counters. A sample in another
  // bucket makes each of them look up this reference.
  RecordOf(segment, kStatus).counts_ref = 8;
  RecordOf(segment, "Other").counts_ref = 8;
  // The counters of "Other" can't be used, since record 8 doesn't exist. This is reported, and
  // `kStatus` counts the reports. The counters of `kStatus` can't be used either, but this must not
  // cause another report, which would have to be counted again.
  UmaHistogramBoolean("Other", false);
  EXPECT_EQ(CountIn(kStatus, 0), 1);
  // Both samples of "Other" are counted even though its counters in the segment can't be used.
  EXPECT_TRUE(CountIn("Other", 0) == 1 && CountIn("Other", 1) == 1);
}

TEST_F(PersistenceTest, NoDamageKeepsAProcessFromRecording) {
  const std::vector<uint8_t> sound = FilledSegment();
  // Takes the segment by value, so each damage starts from the same sound copy. The calls reach
  // import, recording, new allocations, text output and the check for corruption.
  const auto use = [](std::vector<uint8_t> segment) {
    const ScopedRecorder recorder;
    UseSegment(segment);
    RecordOneOfEach();
    // Two different buckets, so that this histogram needs counters as well as a record and
    // boundaries in the damaged segment.
    for (const int32_t sample : {0, 50, 50}) UmaHistogramCounts100("New", sample);
    UmaHistogramBoolean("Single", false);
    UmaHistogramSparse("Sparse", 3);
    std::string graph;
    StatisticsRecorder::WriteGraph("", &graph);
    for (HistogramBase* const histogram : StatisticsRecorder::GetHistograms())
      histogram->FindCorruption(*histogram->SnapshotDelta());
    // Counts may be wrong after the damage, so all that is asked is that nothing crashes and new
    // histograms can still be created.
    EXPECT_TRUE(Find("New"));
  };
  uint32_t used;
  // The word at offset 40 bounds the loops below, which cover the part of the segment in use.
  memcpy(&used, &sound[40], sizeof(used));
  // Each corrupt segment is logged. These thousands of lines are discarded.
  testing::StderrOf([&] {
    // First the segment is cut at each multiple of 8 from 64 bytes on, through the middle of
    // records and somewhat beyond the used part.
    for (size_t size = 64; size <= used + 400; size += 8) use({sound.data(), sound.data() + size});
    // Then each word in turn is replaced by nine values, among them small offsets, neighbours of
    // the old value and very large numbers.
    for (size_t at = 0; at < used; at += 4) {
      uint32_t old;
      memcpy(&old, &sound[at], sizeof(old));
      // The value 88 refers to the first histogram's record. If it replaces the link from a later
      // record to the next one, the linked list of records has a cycle.
      for (const uint32_t word : {0u, 48u, 88u, old ^ 1, old + 8, old / 2, ~old, ~7u, 1u << 31}) {
        std::vector<uint8_t> segment = sound;
        memcpy(&segment[at], &word, sizeof(word));
        use(std::move(segment));
      }
    }
  });
}

}  // namespace
}  // namespace base
