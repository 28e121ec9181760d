#ifndef BASE_METRICS_HISTOGRAM_BASE_H_
#define BASE_METRICS_HISTOGRAM_BASE_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/core/time_delta.h"
#include "base/metrics/samples/histogram_samples.h"

namespace base {

class Pickle;
class PickleIterator;

// Files hold these numbers.
enum class HistogramType : int32_t {
  kExponential = 0,
  kLinear = 1,
  kBoolean = 2,
  kCustom = 3,
  kSparse = 4,
  kDummy = 5,
};

// "HISTOGRAM", "LINEAR_HISTOGRAM" and so on.
std::string_view HistogramTypeToString(HistogramType type);

// A named collection of samples. The factories of histogram.h and sparse_histogram.h find or make
// the one histogram of a name, which then lives as long as the process. Code that records often
// keeps it; all other code uses base/core/histogram_functions.h.
//
// A sample is "unlogged" until somebody has taken it as part of a delta. Everything may be called
// on any thread.
class HistogramBase {
 public:
  using Sample = int32_t;
  using Count = int32_t;

  static constexpr Sample kSampleMax = INT32_MAX;

  enum Flags : int32_t {
    kNoFlags = 0,
    kUmaTargeted = 0x01,  // Only carried along.
    kCallbackExists = 0x20,
    kIsPersistent = 0x40,
    kLeftOutOfGraphs = 0x80,
  };

  enum Inconsistency : uint32_t {
    kRangeChecksumError = 0x1,
    kBucketOrderError = 0x2,
    kCountHighError = 0x4,
    kCountLowError = 0x8,
  };

  // A copy of `name` that lives as long as the process.
  static std::string_view GetPermanentName(std::string_view name);

  HistogramBase(const HistogramBase&) = delete;
  HistogramBase& operator=(const HistogramBase&) = delete;
  virtual ~HistogramBase() = default;

  // At most 65535 bytes of it.
  std::string_view histogram_name() const { return name_; }
  virtual uint64_t name_hash() const = 0;
  virtual HistogramType GetHistogramType() const = 0;
  virtual bool HasConstructionArguments(Sample minimum, Sample maximum,
                                        size_t bucket_count) const = 0;

  // Only the low 16 bits are kept, and none is ever cleared.
  int32_t flags() const { return flags_.load(std::memory_order_relaxed); }
  void SetFlags(int32_t mask) { flags_ |= static_cast<uint16_t>(mask); }
  bool HasFlags(int32_t mask) const { return (flags() & mask) == mask; }

  // `count` must be at least 1.
  virtual void AddCount(Sample sample, Count count) = 0;
  void Add(Sample sample) { AddCount(sample, 1); }
  void AddBoolean(bool sample) { Add(sample); }
  // In whole milliseconds or microseconds, and no more of them than a sample can hold.
  void AddTime(TimeDelta time);
  void AddTimeMicrosecondsGranularity(TimeDelta time);
  // False if the samples have buckets that this histogram lacks.
  virtual bool AddSamples(const HistogramSamples& samples) = 0;
  virtual bool AddSamplesFromPickle(PickleIterator* pickle) = 0;

  // Copies of all samples and of the unlogged ones.
  virtual std::unique_ptr<HistogramSamples> SnapshotSamples() const = 0;
  virtual std::unique_ptr<HistogramSamples> SnapshotUnloggedSamples() const = 0;
  virtual void MarkSamplesAsLogged(const HistogramSamples& samples) = 0;
  // The unlogged samples, which are logged from now on. Each sample is in exactly one delta.
  virtual std::unique_ptr<HistogramSamples> SnapshotDelta() = 0;
  // The last delta changes nothing, and so works on memory that is only read.
  std::unique_ptr<HistogramSamples> SnapshotFinalDelta() const { return SnapshotUnloggedSamples(); }
  // The `Inconsistency` bits of the histogram and of a snapshot of it.
  virtual uint32_t FindCorruption(const HistogramSamples& samples) const { return 0; }

  // Appends a header line and a bar for each bucket.
  virtual void WriteAscii(std::string* output) const;
  // The same texts as "name", "header" and "body".
  virtual Value::Dict ToGraphDict() const;
  // "type" and, if there are buckets, "min", "max" and "bucket_count".
  virtual Value::Dict GetParameters() const;
  // Name, flags, and what else it takes to make such a histogram.
  virtual void SerializeInfoImpl(Pickle* pickle) const;

 protected:
  // `name` must outlive the histogram.
  explicit HistogramBase(std::string_view name) : name_(name.substr(0, UINT16_MAX)) {}

 private:
  const std::string_view name_;
  std::atomic<uint16_t> flags_ = 0;
};

// What factories return when they can't or mustn't make a histogram. It discards everything.
class DummyHistogram final : public HistogramBase {
 public:
  static DummyHistogram* GetInstance();

  uint64_t name_hash() const override;
  HistogramType GetHistogramType() const override { return HistogramType::kDummy; }
  bool HasConstructionArguments(Sample, Sample, size_t) const override { return true; }
  void AddCount(Sample sample, Count count) override {}
  bool AddSamples(const HistogramSamples& samples) override { return true; }
  bool AddSamplesFromPickle(PickleIterator* pickle) override { return true; }
  std::unique_ptr<HistogramSamples> SnapshotSamples() const override;
  std::unique_ptr<HistogramSamples> SnapshotUnloggedSamples() const override {
    return SnapshotSamples();
  }
  void MarkSamplesAsLogged(const HistogramSamples& samples) override {}
  std::unique_ptr<HistogramSamples> SnapshotDelta() override { return SnapshotSamples(); }
  void WriteAscii(std::string* output) const override {}
  Value::Dict ToGraphDict() const override { return {}; }
  Value::Dict GetParameters() const override { return {}; }
  void SerializeInfoImpl(Pickle* pickle) const override {}

 private:
  DummyHistogram() : HistogramBase("dummy_histogram") {}
};

// What a thread says about the samples that it records, for the process's sample callback to read.
using HistogramContext = std::optional<const void*>;
HistogramContext GetThreadLocalHistogramContext();
void SetThreadLocalHistogramContext(HistogramContext context);

}  // namespace base

#endif  // BASE_METRICS_HISTOGRAM_BASE_H_
