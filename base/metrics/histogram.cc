/*
 * Creates histograms with a fixed set of buckets and moves their samples from recording to
 * reporting. The factory functions combine the caller's arguments with a kind, which holds the
 * functions that calculate the boundaries and allocate the object. Exponential and linear requests
 * are inspected before `Build` runs, and bad ones get the `DummyHistogram`. A histogram keeps two
 * vectors of samples over the same boundaries: new samples go to `unlogged_`, and taking a delta
 * moves them to `logged_`.
 */
#include "base/metrics/histogram.h"

#include <algorithm>
#include <cmath>

#include "base/core/histogram_functions.h"
#include "base/metrics/histogram_factory.h"
#include "base/metrics/statistics_recorder.h"
#include "base/metrics/storage/inconsistency_report.h"
#include "base/metrics/storage/pickle.h"

namespace base {
namespace {

using Sample = HistogramBase::Sample;

// The functions below set the last boundary to `kSampleMax`, and a bucket ends just below its
// upper boundary. So `kSampleMax` itself would fit into no bucket.
constexpr Sample kLargestSample = HistogramBase::kSampleMax - 1;
constexpr size_t kMinBuckets = 3;
constexpr size_t kMaxBuckets = 1002;
// Only histograms whose names have this prefix may have more than `kMaxBuckets` buckets.
constexpr std::string_view kPrefixOfLargeHistograms = "Usage.Enumerate.";
// While samples are being recorded, the count in a snapshot can differ from the sum of its buckets,
// since these change one after the other. A difference of up to this number isn't taken for
// corruption.
constexpr int32_t kToleratedCountDifference = 5;

// Each step divides the remaining logarithmic distance to `maximum` by the number of steps left,
// so the last step ends at `maximum`. With limits 1 and 100 and 5 buckets, boundaries 1 to 4 are
// 1, 5, 22 and 100.
std::unique_ptr<BucketRanges> ExponentialRanges(const HistogramFactory& factory) {
  const size_t count = factory.bucket_count;
  auto ranges = std::make_unique<BucketRanges>(count + 1);
  const double log_max = std::log(factory.maximum);
  Sample current = factory.minimum;
  ranges->set_range(1, current);
  for (size_t i = 2; i < count; ++i) {
    const double log_current = std::log(current);
    const double log_next = log_current + (log_max - log_current) / static_cast<double>(count - i);
    // Small values can round to the previous boundary. With limits 1 and 10 and 10 buckets, the
    // first step gives 1.33, which rounds to 1, so `current + 1` makes it 2.
    current = std::max(static_cast<Sample>(std::lround(std::exp(log_next))), current + 1);
    ranges->set_range(i, current);
  }
  ranges->set_range(count, HistogramBase::kSampleMax);
  // Must follow the last `set_range`, since `FindCorruption` reports boundaries that don't match
  // their checksum.
  ranges->ResetChecksum();
  return ranges;
}

// Weights both limits by position, so boundary 1 is `minimum` and boundary `count - 1` is
// `maximum`. With limits 1 and 10 and 5 buckets, these boundaries are 1, 4, 7 and 10. `count` must
// be above 2 because of the division.
std::unique_ptr<BucketRanges> LinearRanges(const HistogramFactory& factory) {
  const size_t count = factory.bucket_count;
  auto ranges = std::make_unique<BucketRanges>(count + 1);
  for (size_t i = 1; i < count; ++i) {
    const double weighted = factory.minimum * static_cast<double>(count - 1 - i) +
                            factory.maximum * static_cast<double>(i - 1);
    ranges->set_range(i, static_cast<Sample>(weighted / static_cast<double>(count - 2) + 0.5));
  }
  ranges->set_range(count, HistogramBase::kSampleMax);
  ranges->ResetChecksum();
  return ranges;
}

template <typename Kind>
std::unique_ptr<HistogramBase> HeapAlloc(std::string_view name, uint64_t id,
                                         const BucketRanges* ranges) {
  return std::make_unique<Kind>(name, id, ranges);
}

constexpr HistogramKind kExponential = {HistogramType::kExponential, &ExponentialRanges,
                                        &HeapAlloc<Histogram>};
constexpr HistogramKind kLinear = {HistogramType::kLinear, &LinearRanges,
                                   &HeapAlloc<LinearHistogram>};
constexpr HistogramKind kBoolean = {HistogramType::kBoolean, &LinearRanges,
                                    &HeapAlloc<BooleanHistogram>};

// Moves `minimum` and `maximum` into the allowed range. If the arguments are invalid, returns a
// short description of the fault, such as "TooManyBuckets". Otherwise returns null.
const char* InspectConstructionArguments(HistogramFactory& factory) {
  // Must be taken before the limits are moved. Limits of 0 and -5 both become 1 and would
  // otherwise be reported as equal instead of swapped.
  const bool is_swapped = factory.minimum > factory.maximum;
  factory.minimum = std::max(factory.minimum, 1);
  factory.maximum = std::clamp(factory.maximum, 1, kLargestSample);
  const bool is_large = factory.bucket_count > kMaxBuckets;
  if (is_large) UmaHistogramSparse("Histogram.TooManyBuckets.1000", factory.hash_as_sample());

  if (is_swapped) return "RangeSwapped";
  if (is_large && !factory.name.starts_with(kPrefixOfLargeHistograms)) return "TooManyBuckets";
  if (factory.maximum == factory.minimum) return "BucketsInvalidMinMaxSame";
  if (factory.bucket_count < kMinBuckets) return "BucketsInvalidMinMaxCount";
  // One bucket for each value from `minimum` to just below `maximum`, plus the two outer ones: 11
  // for limits 1 and 10. The sum is at most 2^31 - 1, so it can't overflow.
  const auto useful_buckets = static_cast<size_t>(factory.maximum - factory.minimum + 2);
  return factory.bucket_count > useful_buckets ? "BucketsInvalidMax" : nullptr;
}

// Takes the factory by value, because the inspection moves the limits and `Build` must see the
// moved ones. After a fault, nothing is built.
HistogramBase* FactoryGetInternal(HistogramFactory factory) {
  const char* const fault = InspectConstructionArguments(factory);
  if (!fault) return factory.Build();

  UmaHistogramSparse("Histogram.BadConstructionArguments", factory.hash_as_sample());
  // For each location in the code, `ReportInconsistency` writes at most one crash report a day.
  // Linear histograms use another location than exponential ones, so that both kinds can be
  // reported on the same day.
  Location location = FROM_HERE;
  if (factory.kind.type == HistogramType::kLinear) location = FROM_HERE;
  ReportInconsistency({location,
                       {{"BadHistogramArgs-name", std::string(factory.name), CrashKeySize::k256},
                        {"BadHistogramArgs-validity", fault, CrashKeySize::k256}}});
  return DummyHistogram::GetInstance();
}

// Must run before the pointer is converted, since a `std::string_view` can't be made from null.
std::string_view NotNull(const char* name) {
  CHECK(name);
  return name;
}

}  // namespace

HistogramBase* Histogram::FactoryGet(std::string_view name, Sample minimum, Sample maximum,
                                     size_t bucket_count, int32_t flags) {
  return FactoryGetInternal({kExponential, name, flags, minimum, maximum, bucket_count});
}

HistogramBase* Histogram::FactoryGetWithCString(const char* name, Sample minimum, Sample maximum,
                                                size_t bucket_count, int32_t flags) {
  return FactoryGet(NotNull(name), minimum, maximum, bucket_count, flags);
}

HistogramBase* Histogram::FactoryTimeGet(std::string_view name, TimeDelta minimum,
                                         TimeDelta maximum, size_t bucket_count, int32_t flags) {
  return FactoryGet(name, static_cast<Sample>(minimum.InMilliseconds()),
                    static_cast<Sample>(maximum.InMilliseconds()), bucket_count, flags);
}

HistogramBase* Histogram::FactoryMicrosecondsTimeGet(const char* name, TimeDelta minimum,
                                                     TimeDelta maximum, size_t bucket_count,
                                                     int32_t flags) {
  return FactoryMicrosecondsTimeGetWithName(NotNull(name), minimum, maximum, bucket_count, flags);
}

HistogramBase* Histogram::FactoryMicrosecondsTimeGetWithName(std::string_view name,
                                                             TimeDelta minimum, TimeDelta maximum,
                                                             size_t bucket_count, int32_t flags) {
  return FactoryGet(name, static_cast<Sample>(minimum.InMicroseconds()),
                    static_cast<Sample>(maximum.InMicroseconds()), bucket_count, flags);
}

std::unique_ptr<HistogramBase> Histogram::PersistentCreate(HistogramType type,
                                                           const PersistentParts& parts) {
  switch (type) {
    case HistogramType::kExponential:
      return std::make_unique<Histogram>(parts);
    case HistogramType::kLinear:
      return std::make_unique<LinearHistogram>(parts);
    case HistogramType::kBoolean:
      return std::make_unique<BooleanHistogram>(parts);
    case HistogramType::kCustom:
      return std::make_unique<CustomHistogram>(parts);
    default:
      return nullptr;
  }
}

Histogram::Histogram(std::string_view name, uint64_t id, const BucketRanges* ranges)
    : HistogramBase(name),
      id_(id),
      unlogged_(std::make_unique<SampleVector>(id, ranges)),
      logged_(std::make_unique<SampleVector>(id, ranges)) {}

Histogram::Histogram(const PersistentParts& parts)
    : HistogramBase(parts.name),
      id_(parts.id),
      unlogged_(std::make_unique<PersistentSampleVector>(parts.name, parts.id, parts.ranges,
                                                         parts.meta, parts.counts)),
      logged_(std::make_unique<PersistentSampleVector>(parts.name, parts.id, parts.ranges,
                                                       parts.logged_meta, parts.logged_counts)) {}

// Compares with the boundaries, which hold the limits after they were moved into the allowed
// range. A histogram requested with a minimum of 0 matches 1, not 0.
bool Histogram::HasConstructionArguments(Sample minimum, Sample maximum,
                                         size_t expected_bucket_count) const {
  return expected_bucket_count == bucket_count() && minimum == declared_min() &&
         maximum == declared_max();
}

void Histogram::AddCount(Sample sample, Count count) {
  CHECK(count >= 1);
  // Must come before `Accumulate`, so that the sample has a bucket. The callbacks also receive the
  // changed value: -3 arrives as 0.
  sample = std::clamp(sample, 0, kLargestSample);
  unlogged_->Accumulate(sample, count);
  StatisticsRecorder::RunCallbacksIfAny(*this, sample);
}

bool Histogram::AddSamples(const HistogramSamples& samples) { return unlogged_->Add(samples); }

bool Histogram::AddSamplesFromPickle(PickleIterator* pickle) {
  return unlogged_->AddFromPickle(pickle);
}

std::unique_ptr<HistogramSamples> Histogram::SnapshotSamples() const {
  std::unique_ptr<HistogramSamples> snapshot = SnapshotUnloggedSamples();
  snapshot->Add(*logged_);
  return snapshot;
}

std::unique_ptr<HistogramSamples> Histogram::SnapshotUnloggedSamples() const {
  auto snapshot = std::make_unique<SampleVector>(id_, &bucket_ranges());
  snapshot->Add(*unlogged_);
  return snapshot;
}

// Moves only the counts in `samples`. If 3 samples are recorded after a snapshot of 5, those 3
// stay unlogged. `samples` must not include logged samples, since these would be subtracted from
// `unlogged_` a second time.
void Histogram::MarkSamplesAsLogged(const HistogramSamples& samples) {
  unlogged_->Subtract(samples);
  logged_->Add(samples);
}

std::unique_ptr<HistogramSamples> Histogram::SnapshotDelta() {
  auto delta = std::make_unique<SampleVector>(id_, &bucket_ranges());
  // Takes the samples out of `unlogged_`. Since exactly this delta is then added to `logged_`, a
  // sample that is recorded meanwhile waits for the next delta.
  delta->Extract(*unlogged_);
  logged_->Add(*delta);
  return delta;
}

uint32_t Histogram::FindCorruption(const HistogramSamples& samples) const {
  uint32_t found = 0;
  // Boundary 0 is compared with -1, so it must be at least 0. Each later one must be greater than
  // the one before.
  for (size_t i = 0; i < bucket_count(); ++i)
    if (ranges(i) <= (i == 0 ? -1 : ranges(i - 1))) found |= kBucketOrderError;
  if (!bucket_ranges().HasValidChecksum()) found |= kRangeChecksumError;
  // Positive if the separately kept count is higher than the sum of the buckets: 107 against 100
  // sets `kCountHighError`, while 105 is tolerated.
  const auto excess = static_cast<Count>(int64_t{samples.redundant_count()} - samples.TotalCount());
  if (excess > kToleratedCountDifference) found |= kCountHighError;
  if (excess < -kToleratedCountDifference) found |= kCountLowError;
  return found;
}

Value::Dict Histogram::GetParameters() const {
  return HistogramBase::GetParameters()
      .Set("min", declared_min())
      .Set("max", declared_max())
      .Set("bucket_count", static_cast<int>(bucket_count()));
}

// The order is part of the format: the fields of the base class come first, and `CustomHistogram`
// appends its boundaries at the end.
void Histogram::SerializeInfoImpl(Pickle* pickle) const {
  HistogramBase::SerializeInfoImpl(pickle);
  pickle->WriteInt(declared_min());
  pickle->WriteInt(declared_max());
  pickle->WriteInt(static_cast<int32_t>(bucket_count()));
  pickle->WriteInt(static_cast<int32_t>(bucket_ranges().checksum()));
}

HistogramBase* LinearHistogram::FactoryGet(std::string_view name, Sample minimum, Sample maximum,
                                           size_t bucket_count, int32_t flags) {
  // Code that counts an enumeration with a single value asks for two buckets. The histogram gets a
  // third one, which stays empty, since it must have at least `kMinBuckets`.
  if (maximum == 1 && bucket_count == 2) {
    maximum = 2;
    bucket_count = kMinBuckets;
  }
  return FactoryGetInternal({kLinear, name, flags, minimum, maximum, bucket_count});
}

HistogramBase* LinearHistogram::FactoryGetWithCString(const char* name, Sample minimum,
                                                      Sample maximum, size_t bucket_count,
                                                      int32_t flags) {
  return FactoryGet(NotNull(name), minimum, maximum, bucket_count, flags);
}

HistogramBase* BooleanHistogram::FactoryGet(std::string_view name, int32_t flags) {
  // Skips the inspection, since these constants would pass it. Boundaries 1 and 2 give a bucket
  // for false (0), one for true (1) and one for larger samples, which `AddBoolean` never fills.
  return HistogramFactory{kBoolean, name, flags, 1, 2, kMinBuckets}.Build();
}

HistogramBase* BooleanHistogram::FactoryGetWithCString(const char* name, int32_t flags) {
  return FactoryGet(NotNull(name), flags);
}

void CustomHistogram::SerializeInfoImpl(Pickle* pickle) const {
  Histogram::SerializeInfoImpl(pickle);
  // Arbitrary boundaries can't be calculated from the limits and the bucket count, so they are
  // written one by one. With 4 buckets, these are boundaries 1 to 3.
  for (size_t i = 1; i < bucket_count(); ++i) pickle->WriteInt(ranges(i));
}

}  // namespace base
