/*
 * Tests how histograms are created, filled, read out and described. Samples go in through the
 * `FactoryGet` functions or the `UmaHistogram` helpers, and the tests read them back from
 * snapshots that they get by name from the `StatisticsRecorder`. The fixture gives each test a
 * recorder of its own, so tests can reuse short names such as "A". Tests of crash reports run
 * their code in a child process and check its exit code. The test with many threads runs the same
 * workload on the heap and in a persistent segment.
 */
#include "base/metrics/histogram.h"

#include <gtest/gtest.h>

#include <barrier>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "base/core/lock.h"
#include "base/diagnostics/check_error.h"
#include "base/diagnostics/crash_key.h"
#include "base/hash/metrics_hashes.h"
#include "base/metrics/global_histogram_allocator.h"
#include "base/metrics/lock_metrics_recorder.h"
#include "base/metrics/sparse_histogram.h"
#include "base/metrics/statistics_recorder.h"
#include "base/metrics/storage/pickle.h"
#include "base/strings/string_number_conversions.h"
#include "base/task/fake_task_runner.h"
#include "base/threading/platform_thread.h"
#include "testing/child.h"
#include "testing/eventually.h"

namespace base {
namespace {

constexpr int32_t kMax = HistogramBase::kSampleMax;

HistogramBase* Find(std::string_view name) {
  return StatisticsRecorder::FindHistogram(HashMetricName(name));
}

int32_t CountIn(std::string_view name, int32_t sample) {
  // A histogram that doesn't exist counts as 0 here, so a test that must tell the two apart has to
  // call `Find` itself.
  return Find(name) ? Find(name)->SnapshotSamples()->GetCount(sample) : 0;
}

// Returns how often the diagnostic histogram `report` has counted the histogram `name`.
int32_t Reports(std::string_view report, std::string_view name) {
  // Diagnostic histograms record the low 32 bits of the name's hash as the sample, as
  // `HistogramFactory::hash_as_sample` does.
  return CountIn(report, static_cast<int32_t>(HashMetricName(name)));
}

// Works only for histograms with fixed buckets, because the cast isn't checked. The result
// includes the 0 at the start and `kMax` at the end, so it has one value more than there are
// buckets.
std::vector<int32_t> BoundariesOf(HistogramBase* histogram) {
  const auto values = static_cast<Histogram*>(histogram)->bucket_ranges().values();
  return {values.begin(), values.end()};
}

std::string TextOf(const HistogramBase* histogram) {
  std::string text;
  histogram->WriteAscii(&text);
  return text;
}

// The bar is padded to 73 characters in all. `length` must not exceed 72, or the subtraction wraps
// around to a huge number of spaces.
std::string Bar(size_t length) {
  return std::string(length, '-') + "O" + std::string(72 - length, ' ');
}

class HistogramTest : public testing::Test {
  const StatisticsRecorder::ScopedForTesting recorder_;
};

TEST_F(HistogramTest, BoundariesFollowTheirKind) {
  using Values = std::vector<int32_t>;
  const Values wide = BoundariesOf(Histogram::FactoryGet("Wide", 1, 10000, 50, 0));
  // Exponential boundaries grow by at least 1, so the small ones are consecutive numbers until the
  // growth factor yields larger steps.
  EXPECT_EQ(Values(wide.begin(), wide.begin() + 12),
            (Values{0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 12, 14}));
  // The 50 buckets have 51 boundaries, so index 47 starts the last four.
  EXPECT_EQ(Values(wide.begin() + 47, wide.end()), (Values{7083, 8416, 10000, kMax}));
  // The minimum -5 is raised to 1, and the maximum is lowered to `kMax - 1`, which leaves room for
  // the overflow bucket.
  EXPECT_EQ(BoundariesOf(Histogram::FactoryGet("All", -5, kMax, 3, 0)),
            (Values{0, 1, kMax - 1, kMax}));
  // From 1 to 101 there are 19 steps of 100 / 19 = 5.26, and each boundary is rounded: 6.26
  // becomes 6, and 11.53 becomes 12.
  EXPECT_EQ(BoundariesOf(LinearHistogram::FactoryGet("Linear", 1, 101, 21, 0)),
            (Values{0,  1,  6,  12, 17, 22, 27, 33, 38, 43,  48,
                    54, 59, 64, 69, 75, 80, 85, 90, 96, 101, kMax}));
  auto* const one_value = static_cast<Histogram*>(LinearHistogram::FactoryGet("One", 1, 1, 2, 0));
  auto* const boolean = static_cast<Histogram*>(BooleanHistogram::FactoryGet("Boolean", 0));
  EXPECT_EQ(BoundariesOf(boolean), (Values{0, 1, 2, kMax}));
  // The addresses are compared, not the values: histograms with equal boundaries share one
  // `BucketRanges`. The request for 1, 1 and 2 buckets was widened to the shape of a boolean
  // histogram.
  EXPECT_EQ(&one_value->bucket_ranges(), &boolean->bucket_ranges());
}

// Runs in a process of its own, since a process writes a crash report about bad arguments only once
// a day.
TEST_CHILD(ReportOfBadArguments) {
  // Static, so that the dump function can reach it without a capture.
  static std::string validity;
  InitializeCrashKeys();
  SetDumpWithoutCrashingFunction([] {
    for (const CrashKeyString* key = CrashKeyString::First(); key; key = key->next()) {
      if (key->name() != std::string_view("BadHistogramArgs-validity")) continue;
      for (uint32_t i = 0; i < key->length(); ++i) validity += key->at(i);
    }
  });
  const StatisticsRecorder::ScopedForTesting recorder;
  const HistogramBase* const histogram =
      Histogram::FactoryGet("Bad", std::stoi(argv[0]), std::stoi(argv[1]), std::stoul(argv[2]), 0);
  EXPECT_EQ(validity, argv[3]);
  EXPECT_EQ(histogram == DummyHistogram::GetInstance(), !validity.empty());
  EXPECT_EQ(Reports("Histogram.BadConstructionArguments", "Bad"), !validity.empty());
  // Both cases with 1003 buckets are counted here, even the one whose crash key names the swapped
  // range as its first fault.
  EXPECT_EQ(Reports("Histogram.TooManyBuckets.1000", "Bad"), argv[2] == "1003");
  // Becomes the exit code, so the parent process sees 0 only if all expectations above were met.
  return testing::Test::HasFailure();
}

TEST_F(HistogramTest, BadArgumentsAreReportedWithTheirFirstFault) {
  // Each case holds the minimum, the maximum, the number of buckets and the expected fault, which
  // is empty for valid arguments. The range from 1 to 10 allows 11 buckets at most: one below 1,
  // nine of width one, and one from 10 upwards. So 12 buckets are refused and 11 are accepted.
  // Likewise, 1002 is the largest number of buckets that passes here.
  const std::vector<std::string> kCases[] = {{"10", "5", "1003", "RangeSwapped"},
                                             {"1", "9999", "1003", "TooManyBuckets"},
                                             {"1", "9999", "1002", ""},
                                             {"0", "0", "3", "BucketsInvalidMinMaxSame"},
                                             {"1", "10", "2", "BucketsInvalidMinMaxCount"},
                                             {"1", "10", "12", "BucketsInvalidMax"},
                                             {"2147483647", "2147483647", "3", "BucketsInvalidMax"},
                                             {"1", "10", "11", ""}};
  for (const auto& arguments : kCases)
    EXPECT_EQ(testing::Child("ReportOfBadArguments", arguments).Wait(), 0) << arguments[3];
  // This linear histogram gets all of its 2001 buckets, though the exponential one above was
  // refused with 1003.
  EXPECT_EQ(BoundariesOf(LinearHistogram::FactoryGet("Usage.Enumerate.A", 1, 2000, 2001, 0)).size(),
            2002u);
}

TEST_F(HistogramTest, ANameKeepsItsFirstShape) {
  HistogramBase* const first = Histogram::FactoryGet("A", 1, 100, 10, 0x41);
  // No persistent memory is in use, so the bit 0x40 is removed from the requested flags 0x41.
  EXPECT_EQ(first->flags(), 0x1);
  // The name is found by its content, not by its address, and a minimum of 0 counts as 1, so this
  // is the same request.
  EXPECT_EQ(Histogram::FactoryGet(std::string("A"), 0, 100, 10, 0), first);
  for (const HistogramBase* const other :
       {Histogram::FactoryGet("A", 2, 100, 10, 0), Histogram::FactoryGet("A", 1, 99, 10, 0),
        Histogram::FactoryGet("A", 1, 100, 11, 0), LinearHistogram::FactoryGet("A", 1, 100, 10, 0),
        SparseHistogram::FactoryGet("A", 0)}) {
    // Each request differs from the first in just one respect: minimum, maximum, number of buckets
    // or type. The sparse one has no arguments to compare and fails by its type alone.
    EXPECT_EQ(other, DummyHistogram::GetInstance());
  }
  EXPECT_EQ(Reports("Histogram.MismatchedConstructionArguments", "A"), 5);
  // Longer names are cut to 65535 characters.
  EXPECT_EQ(SparseHistogram::FactoryGet(std::string(70000, 'x'), 0)->histogram_name().size(),
            65535u);

  // The checker is asked only when a histogram is about to be created. It refuses "B" by the
  // 32-bit hash of its name and lets "C" pass.
  StatisticsRecorder::SetRecordChecker(
      [](uint32_t hash) { return hash != HashMetricNameAs32Bits("B"); });
  EXPECT_EQ(BooleanHistogram::FactoryGet("B", 0), DummyHistogram::GetInstance());
  EXPECT_NE(BooleanHistogram::FactoryGet("C", 0), DummyHistogram::GetInstance());
}

// Runs in a process of its own, since a process writes a crash report about a mismatch only once a
// day.
TEST_CHILD(ReportOfMismatch) {
  static bool is_reported = false;
  InitializeCrashKeys();
  SetDumpWithoutCrashingFunction([] { is_reported = true; });
  const StatisticsRecorder::ScopedForTesting recorder;
  BooleanHistogram::FactoryGet(argv[0], 0);
  // The name already belongs to a boolean histogram, so this is a mismatch. A crash report sets
  // `is_reported`, which makes the exit code 1.
  SparseHistogram::FactoryGet(argv[0], 0);
  return is_reported;
}

TEST_F(HistogramTest, AMismatchTakesACrashReportOnlyForWatchedNames) {
  EXPECT_EQ(testing::Child("ReportOfMismatch", {"Other.Panel"}).Wait(), 0);
  EXPECT_EQ(testing::Child("ReportOfMismatch", {"Inspector.Panel"}).Wait(), 1);
}

TEST_F(HistogramTest, AMismatchOfTheMismatchHistogramEnds) {
  BooleanHistogram::FactoryGet("Histogram.MismatchedConstructionArguments", 0);
  BooleanHistogram::FactoryGet("A", 0);
  // Recording this mismatch is itself a mismatch, since the name of the diagnostic histogram is
  // taken by a boolean one. `ReportMismatch` must stop at this second level, or the calls would
  // recurse until the stack overflows.
  EXPECT_EQ(SparseHistogram::FactoryGet("A", 0), DummyHistogram::GetInstance());
}

TEST_F(HistogramTest, EachHelperHasItsShapeAndUnit) {
  using enum HistogramType;
  constexpr struct {
    void (*record)(const char* name);
    HistogramType type;
    int32_t maximum;
    size_t buckets;
    // Each case records a single sample, so the sum shows its exact value after conversion and
    // clamping. The 150 percent stay 150 although they fall into the overflow bucket, -5 becomes
    // 0, and 2999 microseconds become 2 milliseconds. The 3000 seconds would be 3,000,000,000
    // microseconds, which exceeds the range and is cut to `kMax - 1`.
    int32_t sum;
  } kCases[] = {
      {[](auto* n) { UmaHistogramBoolean(n, true); }, kBoolean, 2, 3, 1},
      {[](auto* n) { UmaHistogramExactLinear(n, 4, 13); }, kLinear, 13, 14, 4},
      {[](auto* n) { UmaHistogramPercentage(n, 150); }, kLinear, 101, 102, 150},
      {[](auto* n) { UmaHistogramCounts100(n, -5); }, kExponential, 100, 50, 0},
      {[](auto* n) { UmaHistogramCounts10M(n, kMax); }, kExponential, 10'000'000, 50, kMax - 1},
      {[](auto* n) { UmaHistogramTimes(n, Microseconds(2999)); }, kExponential, 10'000, 50, 2},
      {[](auto* n) { UmaHistogramMediumTimes(n, TimeDelta::Min()); }, kExponential, 180'000, 50, 0},
      {[](auto* n) { UmaHistogramLongTimes(n, TimeDelta::Max()); }, kExponential, 3'600'000, 50,
       kMax - 1},
      {[](auto* n) {
         UmaHistogramCustomTimes(n, Seconds(1), Milliseconds(1), Milliseconds(100), 100);
       },
       kExponential, 100, 100, 1000},
      {[](auto* n) {
         UmaHistogramCustomMicrosecondsTimes(n, Seconds(3000), Microseconds(1), Seconds(1), 100);
       },
       kExponential, 1'000'000, 100, kMax - 1},
  };
  for (std::string name; const auto& [record, type, maximum, buckets, sum] : kCases) {
    // Each case gets a name of its own ("x", "xx" and so on), since a name keeps the shape of its
    // first use.
    SCOPED_TRACE(name += "x");
    record(name.c_str());
    const HistogramBase* const histogram = Find(name);
    ASSERT_TRUE(histogram);
    EXPECT_TRUE(histogram->GetHistogramType() == type && histogram->flags() == 1);
    EXPECT_TRUE(histogram->HasConstructionArguments(1, maximum, buckets));
    EXPECT_EQ(histogram->SnapshotSamples()->TotalCount(), 1);
    EXPECT_EQ(histogram->SnapshotSamples()->sum(), sum);
  }
}

TEST_F(HistogramTest, AKeptHistogramTakesDurationsInItsUnit) {
  HistogramBase* const milliseconds =
      Histogram::FactoryTimeGet("A", Milliseconds(1), Seconds(10), 50, 0);
  HistogramBase* const microseconds =
      Histogram::FactoryMicrosecondsTimeGet("B", Microseconds(1), Seconds(10), 50, 0);
  EXPECT_TRUE(milliseconds->HasConstructionArguments(1, 10'000, 50));
  EXPECT_TRUE(microseconds->HasConstructionArguments(1, 10'000'000, 50));
  for (const auto& [time, in_milliseconds, in_microseconds] :
       {std::tuple(Microseconds(2999), 2, 2999), {TimeDelta::Max(), kMax - 1, kMax - 1}}) {
    milliseconds->AddTime(time);
    microseconds->AddTimeMicrosecondsGranularity(time);
    // `SnapshotDelta` returns only what was added since the previous delta, so the sum is that of
    // this round's single sample.
    EXPECT_EQ(milliseconds->SnapshotDelta()->sum(), in_milliseconds);
    EXPECT_EQ(microseconds->SnapshotDelta()->sum(), in_microseconds);
  }
}

TEST_F(HistogramTest, ASampleIsUnloggedUntilItIsTaken) {
  for (HistogramBase* const histogram :
       {LinearHistogram::FactoryGet("A", 1, 9, 10, 0), SparseHistogram::FactoryGet("B", 0)}) {
    histogram->AddCount(3, 2);
    EXPECT_EQ(histogram->SnapshotDelta()->GetCount(3), 2);
    histogram->Add(4);
    // This snapshot holds only the sample 4. The 5 is added before the snapshot is marked as
    // logged, so it must stay unlogged, as the next line checks.
    const auto unlogged = histogram->SnapshotUnloggedSamples();
    histogram->Add(5);
    histogram->MarkSamplesAsLogged(*unlogged);
    EXPECT_EQ(histogram->SnapshotFinalDelta()->sum(), 5);
    // The final delta did not mark the 5 as logged, so an ordinary delta still returns it once.
    // The delta after that is empty.
    EXPECT_EQ(histogram->SnapshotDelta()->TotalCount(), 1);
    EXPECT_EQ(histogram->SnapshotDelta()->TotalCount(), 0);
    const auto all = histogram->SnapshotSamples();
    // Logged samples still belong to the full snapshot: 3 + 3 + 4 + 5 = 15, in four samples.
    EXPECT_TRUE(all->sum() == 15 && all->TotalCount() == 4 && all->GetCount(4) == 1);
  }
}

TEST_F(HistogramTest, CountsThatContradictOrOverflowAreNoticed) {
  HistogramBase* const histogram = BooleanHistogram::FactoryGet("A", 0);
  // Each pickle raises or lowers the separate total count without touching a bucket. The
  // difference between the two adds up to 5, 6, -5 and -6, so a difference of 5 either way is
  // tolerated. Beyond that, 4 reports a total that is too high, and 8 one that is too low.
  for (const auto& [excess, found] : {std::pair(5, 0u), {1, 4u}, {-11, 0u}, {-1, 8u}}) {
    Pickle pickle;
    pickle.WriteInt64(0);
    pickle.WriteInt(excess);
    PickleIterator reader(pickle.bytes());
    EXPECT_TRUE(histogram->AddSamplesFromPickle(&reader));
    EXPECT_EQ(histogram->FindCorruption(*histogram->SnapshotSamples()), found);
  }

  // Fills the counter exactly to its largest value, which is not reported yet. The single sample
  // below makes it overflow.
  histogram->AddCount(1, kMax);
  EXPECT_FALSE(Find("UMA.NegativeSamples.Reason"));
  histogram->Add(1);
  EXPECT_EQ(CountIn("UMA.NegativeSamples.Reason", 8), 1);
  EXPECT_EQ(CountIn("UMA.NegativeSamples.Increment", 1), 1);
  EXPECT_EQ(Reports("UMA.NegativeSamples.Histogram", "A"), 1);
}

TEST_F(HistogramTest, DescribesItselfLetterForLetter) {
  HistogramBase* const sparse = SparseHistogram::FactoryGet("X", 1);
  for (const int32_t sample : {1, 1, 1, 10}) sparse->Add(sample);
  EXPECT_EQ(TextOf(sparse), "Histogram: X recorded 4 samples (flags = 0x1)\n1   " + Bar(3) +
                                " (3 = 75.0%)\n10  " + Bar(1) + " (1 = 25.0%)\n");

  HistogramBase* const linear = LinearHistogram::FactoryGet("Y", 1, 9, 10, 0);
  EXPECT_EQ(TextOf(linear), "Histogram: Y recorded 0 samples\n0 ... \n");
  linear->AddCount(0, 144);
  linear->Add(5);
  linear->AddCount(7, 55);
  // The longest bar has 72 dashes and stands for 144 samples, so 55 samples get 27.5, rounded to
  // 28, and one sample gets 0.5, rounded to 1. The braces show the share of samples in lower
  // buckets. A run of empty buckets shrinks to one line with dots, but the single empty bucket 6
  // is printed in full. The mean is 390 / 200 = 1.95, printed as 2.0.
  EXPECT_EQ(TextOf(linear), "Histogram: Y recorded 200 samples, mean = 2.0\n0  " + Bar(72) +
                                " (144 = 72.0%)\n1  ... \n5  " + Bar(1) +
                                " (1 = 0.5%) {72.0%}\n6  " + Bar(0) + " (0 = 0.0%) {72.5%}\n7  " +
                                Bar(28) + " (55 = 27.5%) {72.5%}\n8  ... \n");

  EXPECT_TRUE(linear->GetParameters() == Value::Dict()
                                             .Set("type", "LINEAR_HISTOGRAM")
                                             .Set("min", 1)
                                             .Set("max", 9)
                                             .Set("bucket_count", 10));
  Pickle pickle;
  BooleanHistogram::FactoryGet("Z", 1)->SerializeInfoImpl(&pickle);
  EXPECT_EQ(HexEncode(pickle.bytes()),
            "1C000000010000005A0000000100000001000000020000000300000056A4B23E");
}

TEST_F(HistogramTest, TheGraphHasTheMatchingNamesInOrder) {
  for (const char* const name : {"Foo.Bar", "foo.bar", "A.Foo", "Foo"})
    SparseHistogram::FactoryGet(name, 0);
  SparseHistogram::FactoryGet("Foo.Hidden", HistogramBase::kLeftOutOfGraphs);
  std::string graph;
  StatisticsRecorder::WriteGraph("Foo", &graph);
  // The query matches anywhere in a name and respects case, so "foo.bar" is absent, and so is the
  // histogram with the flag `kLeftOutOfGraphs`.
  EXPECT_EQ(graph,
            "Collections of histograms for Foo\nHistogram: A.Foo recorded 0 samples\n\n"
            "Histogram: Foo recorded 0 samples\n\nHistogram: Foo.Bar recorded 0 samples\n\n");
}

TEST_F(HistogramTest, CallbacksHearAtOnceAndObserversOnTheirSequence) {
  static std::string heard;
  struct Observer : StatisticsRecorder::SampleObserver {
    void OnSample(std::string_view name, uint64_t, int32_t sample) override {
      heard += "observed " + std::string(name) + std::to_string(sample) + " ";
    }
  } observer;
  const auto runner = MakeRefCounted<FakeTaskRunner>();
  // "A" exists before its observer is added, and "B" only afterwards, so both orders are covered.
  // This sample comes too early to be heard.
  UmaHistogramSparse("A", 0);
  // Observers are added within the runner, so that their calls are posted to it and wait for
  // `RunTasks`.
  runner->Run([&] {
    for (const char* const name : {"A", "B"}) StatisticsRecorder::AddObserver(name, &observer);
  });
  StatisticsRecorder::SetSampleCallback(
      [](std::string_view name, uint64_t, int32_t, HistogramContext context) {
        heard += std::string(name) + (context ? static_cast<const char*>(*context) : " ");
      });
  UmaHistogramSparse("A", 1);
  UmaHistogramCounts100("B", 2);
  SetThreadLocalHistogramContext("! ");
  UmaHistogramCounts100("C", 3);
  SetThreadLocalHistogramContext(std::nullopt);
  runner->RunTasks();
  // The callback has written its part for all three samples before the first observer runs. Only
  // "C" was recorded with a context, and it has no observer.
  EXPECT_EQ(std::exchange(heard, ""), "A B C! observed A1 observed B2 ");

  runner->Run([&] { StatisticsRecorder::RemoveObserver("A", &observer); });
  UmaHistogramSparse("A", 1);
  runner->RunTasks();
  EXPECT_EQ(std::exchange(heard, ""), "A ");
}

// For each name, all threads start together and race to create the same histogram and fill it,
// while this thread takes deltas. No sample may be lost or counted twice, so the deltas must add
// up to exactly what was recorded.
void FillFromManyThreadsWhileTakingDeltas() {
  constexpr int kThreads = 8, kNames = 100, kSamples = 20;
  const auto get = [](int i) {
    const std::string name = std::to_string(i);
    // Every fourth name is sparse. The others have 10 to 16 buckets, which depends only on `i`, so
    // that all threads ask for the same shape.
    return i % 4 ? Histogram::FactoryGet(name, 1, 1000, 10 + i % 7, 0)
                 : SparseHistogram::FactoryGet(name, 0);
  };
  // One more than the number of threads, since this thread takes part and so decides when the next
  // name begins.
  std::barrier start(kThreads + 1);
  std::atomic<int> finished = 0;
  std::vector<std::vector<HistogramBase*>> got(kThreads);
  std::vector<std::jthread> threads;
  for (auto& mine : got) {
    threads.emplace_back([&] {
      for (int i = 0; i < kNames; ++i) {
        start.arrive_and_wait();
        mine.push_back(get(i));
        // The first half of the samples go to one bucket, and so fit into the `AtomicSingleSample`.
        for (int n = 0; n < kSamples; ++n) mine.back()->Add(n < kSamples / 2 ? 1 : 999);
        ++finished;
      }
    });
  }
  for (int i = 0; i < kNames; ++i) {
    start.arrive_and_wait();
    int64_t count = 0, sum = 0;
    for (bool is_last = false; !is_last; std::this_thread::yield()) {
      // Read before the delta is taken. In the reverse order, samples added between the two steps
      // would be missing from the last delta.
      is_last = finished == (i + 1) * kThreads;
      const auto delta = get(i)->SnapshotDelta();
      count += delta->TotalCount();
      sum += delta->sum();
    }
    EXPECT_EQ(count, kThreads * kSamples) << i;
    // Half of the 160 samples are 1 and half are 999: 80 * 1 + 80 * 999 = 80,000.
    EXPECT_EQ(sum, kThreads * kSamples / 2 * 1000) << i;
    EXPECT_EQ(get(i)->SnapshotSamples()->GetCount(999), kThreads * kSamples / 2) << i;
    // Reading `mine` needs no lock, because each thread has finished this name and can't go on to
    // the next before this thread reaches the barrier.
    for (const auto& mine : got) EXPECT_EQ(mine.back(), get(i));
  }
}

TEST_F(HistogramTest, ThreadsShareOneHistogramAndItsDeltasAddUp) {
  FillFromManyThreadsWhileTakingDeltas();
}

TEST_F(HistogramTest, SoTheyDoInAPersistentSegment) {
  std::vector<uint8_t> segment(1 << 20);
  GlobalHistogramAllocator::Set(std::make_unique<PersistentMemoryAllocator>(
      segment, 0, 0, "", PersistentMemoryAllocator::AccessMode::kReadWrite));
  FillFromManyThreadsWhileTakingDeltas();
  // Nothing fell back to the heap, so all histograms of the workload fit into the segment.
  EXPECT_TRUE(StatisticsRecorder::GetHistograms(/*include_persistent=*/false).empty());
}

TEST_F(HistogramTest, WaitsForLocksAreRecordedOnceTheThreadHasAName) {
  constexpr char kName[] = "Scheduling.ContendedLockAcquisitionTime.BaseLock.Waiter";
  Lock lock;
  // Keeps taking the lock so that the other thread meets contention. Its destructor requests the
  // stop and joins, and it runs before `lock` is destroyed.
  std::jthread holder([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      const AutoLock hold(lock);
      std::this_thread::yield();
    }
  });
  std::jthread([&] {
    EXPECT_FALSE(LockMetricsRecorder::ForCurrentThread());
    LockMetricsRecorder::EnableForCurrentThread(/*probability=*/1);
    LockMetricsRecorder& recorder = *LockMetricsRecorder::ForCurrentThread();
    for (int i = 0; i < 300; ++i)
      recorder.RecordLockAcquisitionTime(Seconds(2), LockMetricsRecorder::LockType::kBaseLock);
    recorder.Flush();
    // The thread has no name yet, so the flush created no histogram and kept the collected times.
    EXPECT_EQ(StatisticsRecorder::GetHistogramCount(), 0u);
    PlatformThread::SetName("Waiter");
    recorder.Flush();
    // Of the 300 times, the ring kept the last 256. Two seconds exceed the maximum of one second,
    // so they are counted in the overflow bucket.
    ASSERT_EQ(CountIn(kName, 2'000'000), 256);

    // Takes the lock again and again until this thread has had to wait for `holder` once. This wait
    // is recorded as one more sample.
    EXPECT_TRUE(testing::Eventually([&] {
      { const AutoLock hold(lock); }
      recorder.Flush();
      return Find(kName)->SnapshotSamples()->TotalCount() > 256;
    }));
  });
}

}  // namespace
}  // namespace base
