#ifndef BASE_METRICS_HISTOGRAM_H_
#define BASE_METRICS_HISTOGRAM_H_

#include <memory>
#include <string_view>

#include "base/metrics/histogram_base.h"
#include "base/metrics/samples/sample_vector.h"

// Histograms with a fixed number of buckets. The `FactoryGet` functions return the histogram with
// the given name, and create it if there is none. They are thread-safe:
//
//   static HistogramBase* const sizes =
//       Histogram::FactoryGet("Cache.FileSize", 1, 1'000'000, 50, HistogramBase::kUmaTargeted);
//   sizes->Add(size);
//
// The first bucket counts the samples below `minimum`, and the last bucket those from `maximum` on.
// `minimum` is at least 1, and `maximum` at most 2^31 - 2. Limits outside of this range are moved
// into it. There must be 3 to 1002 buckets, and at most `maximum - minimum + 2`: more buckets could
// never be filled.
//
// The functions never return null, and histograms are never deleted. If the arguments are invalid,
// or differ from those with which the histogram was created, the functions report this and return
// the `DummyHistogram`. A name that is passed as a pointer must not be null.
namespace base {

// A histogram whose buckets become exponentially wider. Recording a sample usually takes no lock.
class Histogram : public HistogramBase {
 public:
  // The parts of a histogram in persistent memory. All of them must outlive the histogram.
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
  // Return a histogram of times. For `FactoryTimeGet`, `minimum` and `maximum` must be below 2^31
  // milliseconds, and the times are recorded with `AddTime`. For the other two functions, `minimum`
  // and `maximum` must be below 2^31 microseconds, and the times are recorded with
  // `AddTimeMicrosecondsGranularity`.
  static HistogramBase* FactoryTimeGet(std::string_view name, TimeDelta minimum, TimeDelta maximum,
                                       size_t bucket_count, int32_t flags);
  static HistogramBase* FactoryMicrosecondsTimeGet(const char* name, TimeDelta minimum,
                                                   TimeDelta maximum, size_t bucket_count,
                                                   int32_t flags);
  static HistogramBase* FactoryMicrosecondsTimeGetWithName(std::string_view name, TimeDelta minimum,
                                                           TimeDelta maximum, size_t bucket_count,
                                                           int32_t flags);

  // Creates a histogram of `type`, but doesn't register it. Returns null if histograms of `type`
  // have no fixed number of buckets.
  static std::unique_ptr<HistogramBase> PersistentCreate(HistogramType type,
                                                         const PersistentParts& parts);

  // Keeps the samples on the heap. `name` and `ranges` must outlive the histogram.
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
  // Samples below 0 are recorded as 0, and samples above 2^31 - 2 as 2^31 - 2.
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

// A histogram whose buckets are equally wide.
class LinearHistogram : public Histogram {
 public:
  static HistogramBase* FactoryGet(std::string_view name, Sample minimum, Sample maximum,
                                   size_t bucket_count, int32_t flags);
  static HistogramBase* FactoryGetWithCString(const char* name, Sample minimum, Sample maximum,
                                              size_t bucket_count, int32_t flags);

  using Histogram::Histogram;
  HistogramType GetHistogramType() const override { return HistogramType::kLinear; }
};

// A histogram that counts how often false and true were recorded.
class BooleanHistogram final : public Histogram {
 public:
  static HistogramBase* FactoryGet(std::string_view name, int32_t flags);
  static HistogramBase* FactoryGetWithCString(const char* name, int32_t flags);

  using Histogram::Histogram;
  HistogramType GetHistogramType() const override { return HistogramType::kBoolean; }
};

// A histogram with arbitrary boundaries between its buckets. No `FactoryGet` function creates one,
// but persistent memory may contain some.
class CustomHistogram final : public Histogram {
 public:
  using Histogram::Histogram;
  HistogramType GetHistogramType() const override { return HistogramType::kCustom; }
  void SerializeInfoImpl(Pickle* pickle) const override;
};

}  // namespace base

#endif  // BASE_METRICS_HISTOGRAM_H_
