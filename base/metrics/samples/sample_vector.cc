/*
 * Counts samples in a fixed row of buckets. Samples first go to the single sample. When it can't
 * take one, an array of counters is created under a lock and published in `counts_`, and the
 * content of the single sample is moved there before it is disabled. Readers therefore look at the
 * single sample first and at the counters only if it holds nothing. `PersistentSampleVector` takes
 * the array from persistent memory if it can, and otherwise from the heap.
 */
#include "base/metrics/samples/sample_vector.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "base/core/histogram_functions.h"
#include "base/core/lock.h"
#include "base/metrics/storage/inconsistency_report.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/stringprintf.h"

namespace base {
namespace {

using Counter = SampleVectorBase::Counter;
constexpr auto kRelaxed = std::memory_order_relaxed;

// Held while a vector allocates its counters. This happens so rarely that all vectors can share one
// lock.
constinit Lock g_mounting_lock;

class SampleVectorIterator final : public SampleCountIterator {
 public:
  SampleVectorIterator(Counter* counts, const BucketRanges& ranges, bool extracts)
      : counts_(counts), ranges_(ranges), extracts_(extracts) {
    SkipEmptyBuckets();
  }

  bool Done() const override { return index_ >= ranges_.bucket_count(); }
  void Next() override {
    ++index_;
    SkipEmptyBuckets();
  }
  // With the boundaries 1, 5 and 10, bucket 0 gives the minimum 1 and the maximum 5. When
  // extracting, reading and clearing are one atomic step, so a sample recorded in between can't be
  // lost.
  void Get(int32_t* min, int64_t* max, int32_t* count) override {
    *min = ranges_.range(index_);
    *max = ranges_.range(index_ + 1);
    *count = extracts_ ? counts_[index_].exchange(0, kRelaxed) : counts_[index_].load(kRelaxed);
  }
  bool GetBucketIndex(size_t* index) const override {
    *index = index_;
    return true;
  }

 private:
  void SkipEmptyBuckets() {
    while (!Done() && counts_[index_].load(kRelaxed) == 0) ++index_;
  }

  Counter* const counts_;
  const BucketRanges& ranges_;
  const bool extracts_;
  size_t index_ = 0;
};

// Looking at the last bucket is enough if the boundaries start at 0 and ascend strictly. For 0, 1,
// 2, 3, 100, bucket 3 starts at 3, so each bucket starts at its own index. For 0, 1, 2, 4, 8,
// bucket 3 starts at 4, and the result is false.
bool HasUnitBuckets(const BucketRanges& ranges) {
  // One bucket needs two boundaries. With fewer, there would be no last bucket to look at.
  CHECK(ranges.size() >= 2);
  const size_t last_bucket = ranges.bucket_count() - 1;
  return static_cast<size_t>(ranges.range(last_bucket)) == last_bucket;
}

// Adding 1 to 2147483647 gives -2147483648, so the result is true. It is also true if a positive
// increment lifts a negative count to 0 or more. Negative increments are ignored.
bool ChangesSign(int32_t old_count, int32_t increment) {
  const auto new_count = static_cast<int32_t>(int64_t{old_count} + increment);
  return increment > 0 && (old_count < 0) != (new_count < 0);
}

[[gnu::cold]] void RecordOverflow(uint64_t id, int32_t increment) {
  constexpr int32_t kAccumulateOverflow = 8, kReasonCount = 9;
  UmaHistogramExactLinear("UMA.NegativeSamples.Reason", kAccumulateOverflow, kReasonCount);
  UmaHistogramCustomCounts("UMA.NegativeSamples.Increment", increment, 1, 1 << 30, 100);
  // Only the lower 32 bits of the id are kept, since a sample is an `int32_t`.
  UmaHistogramSparse("UMA.NegativeSamples.Histogram", static_cast<int32_t>(id));
}

}  // namespace

SampleVectorBase::SampleVectorBase(uint64_t id, const BucketRanges* ranges, Metadata* meta)
    : HistogramSamples(id, meta),
      ranges_(*ranges),
      boundaries_(ranges->values()),
      has_unit_buckets_(HasUnitBuckets(*ranges)) {}

size_t SampleVectorBase::FindBucketIndex(int32_t value) const {
  // A value outside the boundaries ends the process here, so callers with unchecked values must
  // test them first, as `ReadBucket` does.
  CHECK(value >= boundaries_.front() && value < boundaries_.back());
  // The last bucket may be wider than 1. With the boundaries 0, 1, 2, 3, 100, the value 50 is
  // limited to index 3.
  if (has_unit_buckets_) return std::min(static_cast<size_t>(value), counts_size() - 1);
  // This binary search has no branch that depends on `value`, since the processor couldn't predict
  // it.
  size_t first = 0;
  // The bucket is always among the `candidates` buckets from `first` on. With the boundaries 1, 2,
  // 4, 8, 16 and the value 5, `first` becomes 2 because 4 <= 5, then stays 2 because 8 > 5. Bucket
  // 2 covers 4 to 7.
  for (size_t candidates = counts_size(); candidates > 1;) {
    const size_t half = candidates / 2;
    first = boundaries_[first + half] <= value ? first + half : first;
    candidates -= half;
  }
  return first;
}

void SampleVectorBase::Accumulate(int32_t value, int32_t count) {
  const size_t bucket = FindBucketIndex(value);
  Counter* counts = mounted_counts();
  if (!counts) {
    // Another thread may have mounted counters since the test above. The sample just stored must
    // then not stay behind in the single sample.
    if (AccumulateSingleSample(value, count, bucket)) return MoveSingleSampleIfMounted();
    counts = MountCountsStorageAndMoveSingleSample();
  }
  // An atomic addition wraps around without undefined behavior. It returns the old count, which
  // `ChangesSign` needs to detect this.
  const int32_t old_count = counts[bucket].fetch_add(count, kRelaxed);
  IncreaseSumAndCount(int64_t{value} * count, count);
  if (ChangesSign(old_count, count)) RecordOverflow(id(), count);
}

int32_t SampleVectorBase::GetCount(int32_t value) const {
  return GetCountAtIndex(FindBucketIndex(value));
}

int32_t SampleVectorBase::GetCountAtIndex(size_t index) const {
  // While the single sample has a count, all other buckets count as empty. If it holds 7 samples
  // for bucket 3, index 3 gives 7 and any other index gives 0.
  if (const auto single = single_sample().Load(); single.count != 0)
    return single.bucket == index ? single.count : 0;
  const Counter* const counts = MountExistingCountsStorage();
  return counts ? counts[index].load(kRelaxed) : 0;
}

int32_t SampleVectorBase::TotalCount() const {
  if (const auto single = single_sample().Load(); single.count != 0) return single.count;
  const Counter* const counts = MountExistingCountsStorage();
  if (!counts) return 0;
  // The `int64_t` start value makes the whole addition 64 bits wide.
  return static_cast<int32_t>(std::accumulate(counts, counts + counts_size(), int64_t{0}));
}

std::unique_ptr<SampleCountIterator> SampleVectorBase::Iterator() const {
  return IteratorFor(single_sample().Load(), /*extracts=*/false);
}

std::unique_ptr<SampleCountIterator> SampleVectorBase::ExtractingIterator() {
  // The single sample is taken out when the iterator is created, not when `Get` is called. A
  // caller that drops the iterator unread loses these samples.
  return IteratorFor(single_sample().Extract(), /*extracts=*/true);
}

std::unique_ptr<SampleCountIterator> SampleVectorBase::IteratorFor(
    AtomicSingleSample::Sample single, bool extracts) const {
  // A count of 0 means that the word is empty or disabled, so the samples, if there are any, are
  // in the counters.
  if (single.count == 0) {
    if (Counter* const counts = MountExistingCountsStorage())
      return std::make_unique<SampleVectorIterator>(counts, ranges_, extracts);
  } else if (single.bucket < counts_size()) {
    // The iterator gets a copy, so it doesn't see samples that are recorded later.
    return std::make_unique<SingleSampleIterator>(
        boundaries_[single.bucket], boundaries_[single.bucket + 1], single.count, single.bucket);
  }
  return std::make_unique<SingleSampleIterator>();
}

bool SampleVectorBase::AddSubtractImpl(SampleCountIterator* iterator, Operator op) {
  while (!iterator->Done()) {
    const auto bucket = ReadBucket(*iterator);
    if (!bucket) return false;
    const size_t index = bucket->first;
    const int32_t count = Signed(bucket->second, op);
    // Moves on before the count is stored, so that `Done` tells whether this was the last bucket.
    iterator->Next();

    Counter* counts = mounted_counts();
    // An iterator with one bucket may thus need no array. If more buckets follow, the single
    // sample couldn't hold them all, so the counters are mounted at once.
    if (!counts && iterator->Done() && single_sample().Accumulate(index, count)) {
      MoveSingleSampleIfMounted();
      break;
    }
    if (!counts) counts = MountCountsStorageAndMoveSingleSample();
    counts[index].fetch_add(count, kRelaxed);
  }
  return true;
}

std::optional<std::pair<size_t, int32_t>> SampleVectorBase::ReadBucket(
    SampleCountIterator& iterator) const {
  int32_t min, count;
  int64_t max;
  iterator.Get(&min, &max, &count);
  // Must come before `FindBucketIndex`, which would end the process for such a minimum.
  if (min < boundaries_.front() || min >= boundaries_.back()) return std::nullopt;
  size_t index;
  if (!iterator.GetBucketIndex(&index)) index = FindBucketIndex(min);
  // The index from the iterator belongs to the other container, so both boundaries are compared.
  // With the boundaries 1, 5, 10 here, a bucket from 5 to 10 is accepted, but one from 5 to 8 is
  // refused.
  if (index >= counts_size() || boundaries_[index] != min || boundaries_[index + 1] != max)
    return std::nullopt;
  return std::pair(index, count);
}

Counter* SampleVectorBase::CreateCountsStorageWhileLocked() {
  // `std::make_unique` sets all counters to 0. The vector owns the array, so the returned pointer
  // is valid only as long as `heap_counts_` keeps it.
  heap_counts_ = std::make_unique<Counter[]>(counts_size());
  return heap_counts_.get();
}

// The first caller wins. If `counts_` is already set, it stays as it is, and `mounted` receives
// the pointer found there, so all callers get the same counters.
Counter* SampleVectorBase::Mount(Counter* counts) const {
  Counter* mounted = nullptr;
  return counts_.compare_exchange_strong(mounted, counts) ? counts : mounted;
}

Counter* SampleVectorBase::MountCountsStorageAndMoveSingleSample() {
  // Declared before the lock, so it is destroyed only after the lock has been released.
  const ScopedDeferredReports deferred_reports;
  {
    const AutoLock hold(g_mounting_lock);
    // Another thread may have mounted counters while this one waited for the lock. Creating them
    // again would replace `heap_counts_` and free an array that is in use.
    if (!is_mounted()) Mount(CreateCountsStorageWhileLocked());
  }
  // The counters must be mounted first, since the move does nothing without them.
  MoveSingleSampleIfMounted();
  return mounted_counts();
}

void SampleVectorBase::MoveSingleSampleIfMounted() {
  Counter* const counts = mounted_counts();
  if (!counts) return;
  // From here on, `Accumulate` fails for the word, so no later sample can end up there. The sum
  // and the redundant count don't change, as samples only move from one place to another.
  const AtomicSingleSample::Sample single = single_sample().ExtractAndDisable();
  if (single.count != 0 && single.bucket < counts_size())
    counts[single.bucket].fetch_add(single.count, kRelaxed);
}

bool SampleVector::IsDefinitelyEmpty() const {
  // Once the single sample is disabled, the result is false even if all counters are 0, because
  // they aren't read here.
  return HistogramSamples::IsDefinitelyEmpty() && !single_sample().IsDisabled() &&
         single_sample().Load().count == 0;
}

std::string SampleVector::GetAsciiHeader(std::string_view name, int32_t flags) const {
  const int32_t total = TotalCount();
  // Avoids a division by zero in the mean.
  if (total == 0) return ComposeAsciiHeader(name, "", flags);
  const float mean = static_cast<float>(sum()) / static_cast<float>(total);
  return ComposeAsciiHeader(name, StringPrintf(", mean = %.1f", mean), flags);
}

std::string SampleVector::GetAsciiBody() const {
  std::vector<int32_t> counts(counts_size());
  size_t longest_label = 0;
  for (size_t i = 0; i < counts.size(); ++i) {
    counts[i] = GetCountAtIndex(i);
    const size_t label = GetSimpleAsciiBucketRange(bucket_ranges().range(i)).size();
    // Only buckets with samples determine the width of the label column.
    if (counts[i] != 0) longest_label = std::max(longest_label, label);
  }
  const double scale = ScaleFor(*std::max_element(counts.begin(), counts.end()));
  // This is one percent of the total. For 200 samples it is 2, so a count of 50 is 50 / 2 = 25
  // percent.
  const double scaled_total = std::accumulate(counts.begin(), counts.end(), 0.0) / 100;

  std::string body;
  double past = 0;
  for (size_t i = 0; i < counts.size(); ++i) {
    WriteAsciiLabel(bucket_ranges().range(i), longest_label + 2, &body);
    const auto next_is_empty = [&] { return i + 1 < counts.size() && counts[i + 1] == 0; };
    // Two or more empty buckets in a row share one line, which has the label of the first. With
    // the counts 4, 0, 0, 0, 2, `i` goes from 1 to 3 here, and the loop continues with 4. A lone
    // empty bucket gets a normal line.
    if (counts[i] == 0 && next_is_empty()) {
      while (next_is_empty()) ++i;
      body += "... \n";
      continue;
    }
    WriteAsciiBucketGraph(counts[i] * scale, kLineLength, &body);
    WriteAsciiBucketValue(counts[i], scaled_total, &body);
    // The share of samples in lower buckets, since `past` doesn't yet include this one. With the
    // counts 50 and 150, the second line ends with {25.0%}.
    if (i > 0) AppendPrintf(&body, " {%3.1f%%}", past / scaled_total);
    body += '\n';
    past += counts[i];
  }
  return body;
}

PersistentSampleVector::PersistentSampleVector(std::string_view name, uint64_t id,
                                               const BucketRanges* ranges, Metadata* meta,
                                               const DelayedPersistentAllocation& counts)
    : SampleVectorBase(id, ranges, meta), persistent_counts_(counts) {
  if (!single_sample().IsDisabled()) return;
  // The single sample is disabled because an earlier vector for the same memory, perhaps in another
  // process, has needed counters. So the counters must already exist, unless the memory was full.
  enum Result { kMounted, kNothingToMount, kFailed };
  const RecordRef ref = counts.reference();
  // `persistent_counts_` is already initialized, so mounting works inside the constructor. A
  // missing reference isn't a failure.
  const Result result = !ref ? kNothingToMount : MountExistingCountsStorage() ? kMounted : kFailed;
  UmaHistogramExactLinear("UMA.PersistentHistograms.MountExistingCountsStorageResult", result,
                          kFailed);
  if (result != kFailed) return;
  ReportInconsistency({FROM_HERE,
                       {{"PSV-name", std::string(name), CrashKeySize::k64},
                        {"PSV-counts_ref", NumberToString(ref)}}});
}

// May return counters without mounting them, so a result that isn't null doesn't imply
// `is_mounted`.
Counter* PersistentSampleVector::MountExistingCountsStorage() const {
  if (is_mounted() || !persistent_counts_.reference()) return mounted_counts();
  Counter* const counts = GetPersistentCounts();
  // A histogram has one vector for its unlogged samples and one for its logged samples. Both
  // vectors have their counters in the same record. So the other vector may have allocated this
  // record while this vector still uses its single sample. Then the counters must not be mounted
  // yet. Otherwise new samples would go to the counters, but readers would still look only at the
  // single sample.
  return counts && single_sample().IsDisabled() ? Mount(counts) : counts;
}

Counter* PersistentSampleVector::CreateCountsStorageWhileLocked() {
  // Asks for the persistent counters even if there is no reference yet, unlike
  // `MountExistingCountsStorage`. Counters from the heap are the fallback.
  Counter* const counts = GetPersistentCounts();
  return counts ? counts : SampleVectorBase::CreateCountsStorageWhileLocked();
}

Counter* PersistentSampleVector::GetPersistentCounts() const {
  const std::span<uint8_t> bytes = persistent_counts_.Get();
  if (bytes.empty()) return nullptr;
  // Counters outside the record or at a misaligned address must not be used, so the process ends
  // instead. The record may be larger than needed.
  CHECK(reinterpret_cast<uintptr_t>(bytes.data()) % alignof(Counter) == 0 &&
        bytes.size() / sizeof(Counter) >= counts_size());
  return reinterpret_cast<Counter*>(bytes.data());
}

}  // namespace base
