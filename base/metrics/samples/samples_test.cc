/*
 * Checks how samples are counted on the heap and in persistent memory, from single boundaries and
 * samples up to whole vectors and maps. Tests that compare whole contents read them through
 * `CountsOf`, which needs only the iterator and so works for vectors and maps alike. The
 * persistent tests share one small segment, and some put two objects over the same records and
 * metadata, as two processes would have them. The totals expected from a full segment depend on
 * its size and on the size of a record, so a change of either can change them.
 */
#include <gtest/gtest.h>
#include <string.h>

#include <map>
#include <string>
#include <vector>

#include "base/metrics/samples/persistent_sample_map.h"
#include "base/metrics/samples/sample_vector.h"
#include "base/metrics/storage/pickle.h"
#include "testing/output.h"

namespace base {
namespace {

using Counts = std::map<int32_t, int32_t>;

// Uses the lower boundary of each bucket as the key, so a test can't see the upper one here. If an
// iterator returned a bucket twice, the later count would replace the earlier one.
Counts CountsOf(const HistogramSamples& samples) {
  Counts counts;
  for (const auto bucket = samples.Iterator(); !bucket->Done(); bucket->Next()) {
    int32_t min, count;
    int64_t max;
    bucket->Get(&min, &max, &count);
    counts[min] = count;
  }
  return counts;
}

TEST(BucketRangesTest, OnlyIncreasingBoundariesAreKeptAndEqualOnesShared) {
  EXPECT_EQ(BucketRanges({0, 1, 2, INT32_MAX}).checksum(), 0x3EB2A456u);
  // No boundaries, a negative one, two equal ones and a decreasing pair are all refused. What is
  // left is an empty object whose checksum of 0 counts as valid.
  for (const auto& values : std::vector<std::vector<int32_t>>{{}, {-1, 2}, {0, 2, 2}, {0, 3, 2}}) {
    const BucketRanges ranges(values);
    EXPECT_TRUE(ranges.size() == 0 && ranges.checksum() == 0 && ranges.HasValidChecksum());
  }

  RangesManager manager;
  auto first = std::make_unique<BucketRanges>(std::vector{0, 1, 5});
  auto equal = std::make_unique<BucketRanges>(std::vector{0, 1, 5});
  auto same_checksum = std::make_unique<BucketRanges>(std::vector{0, 1, 5});
  // Changes the boundaries to 0, 2, 5 but leaves the checksum of 0, 1, 5. The manager must
  // therefore compare the boundaries themselves, or it would return `kept` for different buckets.
  same_checksum->set_range(1, 2);
  EXPECT_FALSE(same_checksum->HasValidChecksum());
  const BucketRanges* const kept = manager.GetOrRegisterCanonicalRanges(first);
  EXPECT_EQ(manager.GetOrRegisterCanonicalRanges(equal), kept);
  EXPECT_NE(manager.GetOrRegisterCanonicalRanges(same_checksum), kept);
  EXPECT_EQ(manager.GetBucketRanges().size(), 2u);
}

TEST(SingleSampleTest, HoldsOneBucketWithASmallCount) {
  // The steps build on each other. The first three are refused, the third although each of its
  // numbers fits into 16 bits. Then bucket 3 holds 2, and bucket 4 is refused unless the count is
  // 0. Subtracting 3 would give -1, while adding 65533 gives exactly 65535, so one more is
  // refused. Subtracting 65530 leaves the 5 that is checked below.
  constexpr struct {
    size_t bucket;
    int32_t count;
    bool fits;
  } kSteps[] = {{65536, 1, false}, {1, 65536, false},     {65535, 65535, false}, {3, 2, true},
                {4, 1, false},     {4, 0, true},          {3, -3, false},        {3, 65533, true},
                {3, 1, false},     {3, INT32_MIN, false}, {3, -65530, true}};
  AtomicSingleSample single;
  for (const auto& [bucket, count, fits] : kSteps)
    EXPECT_EQ(single.Accumulate(bucket, count), fits) << bucket << " " << count;
  const auto held = single.ExtractAndDisable();
  EXPECT_TRUE(held.bucket == 3 && held.count == 5);
  // A disabled sample reads as empty but takes nothing more, which is what forces later samples
  // into the counters.
  EXPECT_EQ(single.Extract().count, 0);
  EXPECT_FALSE(single.Accumulate(3, 1));
}

TEST(SampleVectorTest, FindsTheBucketOfEveryValue) {
  // Width 1 gives buckets whose index equals their value, and width 3 gives buckets that need a
  // search. Both must agree with a plain division.
  for (const int32_t width : {1, 3}) {
    for (std::vector<int32_t> values = {0}; values.size() < 20;) {
      values.push_back(values.back() + width);
      std::vector<int32_t> with_overflow = values;
      with_overflow.push_back(INT32_MAX);
      const BucketRanges ranges(with_overflow);
      const SampleVector vector(1, &ranges);
      // Values past the last regular boundary belong to the overflow bucket. With the boundaries
      // 0, 3, 6 and INT32_MAX, 7 / 3 gives bucket 2, and 20 / 3 gives 6, which is limited to 2.
      for (int32_t value = 0; value < 70; ++value)
        ASSERT_EQ(vector.FindBucketIndex(value),
                  std::min<size_t>(value / width, values.size() - 1));
    }
  }
}

TEST(SampleVectorTest, HasCountersOnlyOnceItNeedsThem) {
  const BucketRanges ranges({0, 1, 5, 10, INT32_MAX});
  SampleVector vector(1, &ranges);
  EXPECT_TRUE(vector.IsDefinitelyEmpty());
  vector.Accumulate(7, 2);
  EXPECT_FALSE(vector.is_mounted());
  // 5 shares the bucket from 5 to 9 with the recorded 7, while 4 lies in the bucket before it.
  EXPECT_TRUE(vector.GetCount(5) == 2 && vector.GetCount(4) == 0);
  // 100 falls into a second bucket, which the single sample can't hold as well. The sum keeps the
  // exact values, 2 * 7 + 100 = 114, though the buckets don't.
  vector.Accumulate(100, 1);
  EXPECT_TRUE(vector.is_mounted());
  EXPECT_EQ(CountsOf(vector), (Counts{{5, 2}, {10, 1}}));
  EXPECT_TRUE(vector.sum() == 114 && vector.redundant_count() == 3 && vector.TotalCount() == 3);
}

TEST(SampleVectorTest, TakesOnlyItsOwnBucketsFromAPickle) {
  constexpr struct {
    int32_t min;
    int64_t max;
    bool fits;
  } kCases[] = {{1, 5, true},
                {1, 6, false},
                {2, 5, false},
                {-1, 0, false},
                {INT32_MAX, int64_t{INT32_MAX} + 1, false}};
  const BucketRanges ranges({0, 1, 5, INT32_MAX});
  for (const auto& [min, max, fits] : kCases) {
    Pickle pickle;
    // A pickle starts with the sum and the redundant count, followed by the minimum, maximum and
    // count of each bucket.
    pickle.WriteInt64(12);
    pickle.WriteInt(4);
    pickle.WriteInt(min);
    pickle.WriteInt64(max);
    pickle.WriteInt(4);
    pickle.WriteInt(5);  // The beginning of another bucket, whose rest is missing.
    PickleIterator reader(pickle.bytes());
    SampleVector vector(1, &ranges);
    // An incomplete last bucket ends the reading without an error. The sum is added even if a
    // bucket is refused, so a failed call still changes the vector.
    EXPECT_EQ(vector.AddFromPickle(&reader), fits) << min;
    EXPECT_EQ(CountsOf(vector), (fits ? Counts{{1, 4}} : Counts())) << min;
    EXPECT_EQ(vector.sum(), 12);
  }
}

TEST(SampleVectorTest, TakesNothingFromOneWithOtherBuckets) {
  const BucketRanges few({0, 5, INT32_MAX}), many({0, 1, 2, 3, 4, 5, 6, 7, 8, INT32_MAX});
  SampleVector vector(1, &few), other(1, &many);
  // The bucket of 8 ends at INT32_MAX like the last bucket of `few`, but begins at 8 instead of 5.
  // An equal end alone must not be enough.
  other.Accumulate(8, 1);
  EXPECT_FALSE(vector.Add(other));
  EXPECT_EQ(vector.TotalCount(), 0);
}

TEST(SampleMapTest, CountsEachValueAndCombinesWithOthers) {
  SampleMap map(1), some(1);
  for (const int32_t value : {1, 1, INT32_MAX, INT32_MIN}) map.Accumulate(value, 1);
  some.Accumulate(1, 2);
  EXPECT_TRUE(map.Subtract(some));
  // The count of 1 is now 2 - 2 = 0, and the iterator leaves out such values.
  EXPECT_EQ(CountsOf(map), (Counts{{INT32_MIN, 1}, {INT32_MAX, 1}}));
  EXPECT_TRUE(some.Extract(map));
  // The sum of `map` was 1 + 1 + INT32_MAX + INT32_MIN - 2 = -1, and that of `some` was 2, so
  // together they give 1. Extracting also empties the source.
  EXPECT_TRUE(some.sum() == 1 && some.TotalCount() == 4 && map.TotalCount() == 0 && !map.sum());

  const BucketRanges ranges({0, 2, INT32_MAX});
  SampleVector wide_buckets(1, &ranges);
  wide_buckets.Accumulate(1, 1);
  // The bucket from 0 to 1 covers two values, and a map can't tell which of them was recorded.
  EXPECT_FALSE(map.Add(wide_buckets));
}

class PersistentSamplesTest : public testing::Test {
 protected:
  // Must be declared before `allocator_`, whose constructor already gets this memory.
  alignas(8) uint8_t segment_[1024] = {};
  PersistentMemoryAllocator allocator_{segment_, 0, 0, "",
                                       PersistentMemoryAllocator::AccessMode::kReadWrite};
  HistogramSamples::Metadata meta_;
};

TEST_F(PersistentSamplesTest, MapsOfOneIdShareTheirCountsWhileThereIsRoom) {
  PersistentSparseHistogramDataManager ours(&allocator_), theirs(&allocator_);
  HistogramSamples::Metadata other_meta;
  PersistentSampleMap map(1, {&ours, 1}, &meta_), twin(1, {&theirs, 1}, &meta_);
  PersistentSampleMap other(2, {&ours, 2}, &other_meta);
  // Includes 5 and 6, so the check of `map` below would fail if records of another id were
  // counted.
  for (int32_t value = 0; value < 12; ++value) other.Accumulate(value, 1);
  map.Accumulate(5, 1);
  twin.Accumulate(5, 2);
  twin.Accumulate(6, 1);
  EXPECT_EQ(CountsOf(map), (Counts{{5, 3}, {6, 1}}));
  EXPECT_EQ(other.TotalCount(), 12);

  for (int32_t value = 100; value < 200; ++value) map.Accumulate(value, 1);
  EXPECT_TRUE(allocator_.IsFull());
  // The 4 earlier samples and all 100 new ones are counted, since `map` keeps what finds no room.
  // `twin` sees only the 16 new values that still got a record, which gives 20.
  EXPECT_EQ(map.TotalCount(), 104);
  EXPECT_EQ(twin.TotalCount(), 20);
}

TEST_F(PersistentSamplesTest, MetadataKeepsItsFirstId) {
  PersistentSparseHistogramDataManager data(&allocator_);
  const PersistentSampleMap first(5, {&data, 5}, &meta_), second(6, {&data, 6}, &meta_);
  EXPECT_EQ(second.id(), 5u);
}

TEST_F(PersistentSamplesTest, ACorruptSegmentIsReportedButNotAFullOne) {
  for (const bool is_corrupt : {false, true}) {
    // Clears what the previous round and the fixture's own allocator have written, so that the new
    // allocator starts with an empty segment.
    memset(segment_, 0, sizeof(segment_));
    PersistentMemoryAllocator allocator(segment_, 0, 0, "",
                                        PersistentMemoryAllocator::AccessMode::kReadWrite);
    PersistentSparseHistogramDataManager data(&allocator);
    PersistentSampleMap map(1, {&data, 1}, &meta_);
    if (is_corrupt) allocator.SetCorrupt();
    while (!is_corrupt && !allocator.IsFull()) allocator.Allocate(8, 1);
    const std::string report = testing::StderrOf([&] { map.Accumulate(1, 1); });
    EXPECT_EQ(report.find("corrupt=1") != report.npos, is_corrupt);
    EXPECT_EQ(report.empty(), !is_corrupt) << report;
  }
}

TEST_F(PersistentSamplesTest, AStoredSampleOutsideTheBucketsIsDropped) {
  const BucketRanges ranges({0, 1, 5, INT32_MAX});
  std::atomic<RecordRef> slot = 0;
  // The three buckets need 12 of the 24 bytes. The room behind them makes a write past the last
  // counter visible in the check at the end.
  const DelayedPersistentAllocation counts(&allocator_, &slot, 1, 24);
  // Stores a sample for index 3, one past the last bucket, before the vector exists, as another
  // process could have left it.
  ASSERT_TRUE(meta_.single_sample.Accumulate(ranges.bucket_count(), 7));
  PersistentSampleVector vector("", 1, &ranges, &meta_, counts);
  vector.Accumulate(0, 1);
  EXPECT_EQ(CountsOf(vector), (Counts{{0, 1}}));
  EXPECT_EQ(counts.Get()[ranges.bucket_count() * sizeof(int32_t)], 0);
}

TEST_F(PersistentSamplesTest, CountersThatWereOnlyReadHideNoSingleSample) {
  const BucketRanges ranges({0, 1, 5, INT32_MAX});
  std::atomic<RecordRef> slot = 0;
  const DelayedPersistentAllocation counts(&allocator_, &slot, 1, 24);
  // `Get` allocates the counters before any vector has mounted them.
  ASSERT_FALSE(counts.Get().empty());
  PersistentSampleVector vector("", 1, &ranges, &meta_, counts),
      twin("", 1, &ranges, &meta_, counts);
  // Reading first lets `vector` meet the counters while they are still zero. The next two samples
  // belong to different buckets and come from two vectors with the same metadata, and neither may
  // be hidden from `vector`.
  EXPECT_EQ(vector.TotalCount(), 0);
  vector.Accumulate(0, 1);
  twin.Accumulate(5, 1);
  EXPECT_EQ(CountsOf(vector), (Counts{{0, 1}, {5, 1}}));
}

}  // namespace
}  // namespace base
