#ifndef BASE_METRICS_HISTOGRAM_H_
#define BASE_METRICS_HISTOGRAM_H_

#include <memory>
#include <string_view>

#include "base/metrics/histogram_base.h"
#include "base/metrics/samples/sample_vector.h"

// Histograms with buckets. Their factories find the histogram of a name or make it, on any thread:
//
//   static HistogramBase* const sizes =
//       Histogram::FactoryGet("Cache.FileSize", 1, 1'000'000, 50, HistogramBase::kUmaTargeted);
//   sizes->Add(size);
//
// The first bucket takes the samples below `minimum`, which is at least 1, and the last those from
// `maximum` on, which is at most 2^31 - 2; limits beyond these are moved there. There are 3 to 1002
// buckets, and no more than values to put into them.
//
// The result is never null and never deleted. Arguments that make no sense, or that differ from
// those which the name was first used with, are reported and yield the `DummyHistogram`. A name
// that is given as a pointer must not be null.
namespace base {

// Its buckets grow exponentially. Recording takes no lock.
class Histogram : public HistogramBase {
 public:
  // Where a persistent histogram's parts lie. All of them outlive it.
  struct PersistentParts {
    std::string_view name;
    uint64_t id;
    const BucketRanges* ranges;
    DelayedPersistentAllocation counts;
    DelayedPersistentAllocation logged_counts;
    HistogramSamples::Metadata* meta;
    HistogramSamples::Metadata* logged_meta;
  };

  static HistogramBase* FactoryGet(std::string_view name, Sample minimum, Sample maximum,
                                   size_t bucket_count, int32_t flags);
  static HistogramBase* FactoryGetWithCString(const char* name, Sample minimum, Sample maximum,
                                              size_t bucket_count, int32_t flags);
  // For `AddTime` and `AddTimeMicrosecondsGranularity`. The limits are below 2^31 of their units.
  static HistogramBase* FactoryTimeGet(std::string_view name, TimeDelta minimum, TimeDelta maximum,
                                       size_t bucket_count, int32_t flags);
  static HistogramBase* FactoryMicrosecondsTimeGet(const char* name, TimeDelta minimum,
                                                   TimeDelta maximum, size_t bucket_count,
                                                   int32_t flags);
  static HistogramBase* FactoryMicrosecondsTimeGetWithName(std::string_view name, TimeDelta minimum,
                                                           TimeDelta maximum, size_t bucket_count,
                                                           int32_t flags);

  // A histogram of `type` that nobody has registered, or null if that isn't a type with buckets.
  static std::unique_ptr<HistogramBase> PersistentCreate(HistogramType type,
                                                         const PersistentParts& parts);

  // On the heap. `name` and `ranges` must outlive it.
  Histogram(std::string_view name, uint64_t id, const BucketRanges* ranges);
  explicit Histogram(const PersistentParts& parts);

  const BucketRanges& bucket_ranges() const { return unlogged_->bucket_ranges(); }
  Sample ranges(size_t i) const { return bucket_ranges().range(i); }
  size_t bucket_count() const { return bucket_ranges().bucket_count(); }
  Sample declared_min() const { return bucket_count() < 2 ? -1 : ranges(1); }
  Sample declared_max() const { return bucket_count() < 2 ? -1 : ranges(bucket_count() - 1); }

  // HistogramBase:
  uint64_t name_hash() const final { return id_; }
  HistogramType GetHistogramType() const override { return HistogramType::kExponential; }
  bool HasConstructionArguments(Sample minimum, Sample maximum, size_t bucket_count) const final;
  // The sample is moved into the range from 0 to 2^31 - 2.
  void AddCount(Sample sample, Count count) final;
  bool AddSamples(const HistogramSamples& samples) final;
  bool AddSamplesFromPickle(PickleIterator* pickle) final;
  std::unique_ptr<HistogramSamples> SnapshotSamples() const final;
  std::unique_ptr<HistogramSamples> SnapshotUnloggedSamples() const final;
  void MarkSamplesAsLogged(const HistogramSamples& samples) final;
  std::unique_ptr<HistogramSamples> SnapshotDelta() final;
  uint32_t FindCorruption(const HistogramSamples& samples) const final;
  Value::Dict GetParameters() const final;
  void SerializeInfoImpl(Pickle* pickle) const override;

 private:
  const uint64_t id_;
  const std::unique_ptr<SampleVectorBase> unlogged_;
  const std::unique_ptr<SampleVectorBase> logged_;
};

// Its buckets are equally wide.
class LinearHistogram : public Histogram {
 public:
  static HistogramBase* FactoryGet(std::string_view name, Sample minimum, Sample maximum,
                                   size_t bucket_count, int32_t flags);
  static HistogramBase* FactoryGetWithCString(const char* name, Sample minimum, Sample maximum,
                                              size_t bucket_count, int32_t flags);

  using Histogram::Histogram;
  HistogramType GetHistogramType() const override { return HistogramType::kLinear; }
};

// Counts false and true.
class BooleanHistogram final : public Histogram {
 public:
  static HistogramBase* FactoryGet(std::string_view name, int32_t flags);
  static HistogramBase* FactoryGetWithCString(const char* name, int32_t flags);

  using Histogram::Histogram;
  HistogramType GetHistogramType() const override { return HistogramType::kBoolean; }
};

// Its boundaries follow no rule. Only files bring these.
class CustomHistogram final : public Histogram {
 public:
  using Histogram::Histogram;
  HistogramType GetHistogramType() const override { return HistogramType::kCustom; }
  void SerializeInfoImpl(Pickle* pickle) const override;
};

}  // namespace base

#endif  // BASE_METRICS_HISTOGRAM_H_
