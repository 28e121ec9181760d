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

// The numbers are stored in files, so they must not change.
enum class HistogramType : int32_t {
  kExponential = 0,
  kLinear = 1,
  kBoolean = 2,
  kCustom = 3,
  kSparse = 4,
  kDummy = 5,
};

// Returns "HISTOGRAM", "LINEAR_HISTOGRAM" and so on.
std::string_view HistogramTypeToString(HistogramType type);

// A histogram has a name and counts the values that were recorded under this name. The factory
// functions in histogram.h and sparse_histogram.h return the histogram for a name, and create it if
// there is none. It then lives as long as the process. Code that records often keeps the pointer.
// All other code uses base/core/histogram_functions.h, which looks up the histogram each time. All
// functions are thread-safe.
//
// These terms have the same meaning everywhere in base/metrics/:
//
//   sample             one recorded value, a 32-bit number
//   bucket             counts the samples in one range of values
//   range              the values of one bucket: from one boundary to just below the next
//   delta              a copy of the samples that were recorded since the previous delta was taken
//   logged samples     those that were already part of a delta; all others are unlogged
//   persistent memory  memory that outlives the process, usually a mapped file. Histograms can be
//                      kept there, and several processes can use them at the same time
//   record             a piece of persistent memory that was allocated for one object
//   iterable record    a record that is complete, so that all processes may find and use it
class HistogramBase {
 public:
  using Sample = int32_t;
  using Count = int32_t;

  static constexpr Sample kSampleMax = INT32_MAX;

  enum Flags : int32_t {
    kNoFlags = 0,
    kUmaTargeted = 0x01,  // Only stored. It has no effect here.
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

  // Returns a copy of `name` that lives as long as the process.
  static std::string_view GetPermanentName(std::string_view name);

  HistogramBase(const HistogramBase&) = delete;
  HistogramBase& operator=(const HistogramBase&) = delete;
  virtual ~HistogramBase() = default;

  // The name, of which only the first 65535 bytes are kept.
  std::string_view histogram_name() const { return name_; }
  virtual uint64_t name_hash() const = 0;
  virtual HistogramType GetHistogramType() const = 0;
  virtual bool HasConstructionArguments(Sample minimum, Sample maximum,
                                        size_t bucket_count) const = 0;

  // `SetFlags` sets the flags in the low 16 bits of `mask`. A flag that is set can't be cleared.
  int32_t flags() const { return flags_.load(std::memory_order_relaxed); }
  void SetFlags(int32_t mask) { flags_ |= static_cast<uint16_t>(mask); }
  bool HasFlags(int32_t mask) const { return (flags() & mask) == mask; }

  // Records the same sample `count` times. `count` must be at least 1.
  virtual void AddCount(Sample sample, Count count) = 0;
  void Add(Sample sample) { AddCount(sample, 1); }
  void AddBoolean(bool sample) { Add(sample); }
  // `AddTime` records whole milliseconds, and `AddTimeMicrosecondsGranularity` whole microseconds.
  // A time that is too long for a sample is recorded as the largest possible sample.
  void AddTime(TimeDelta time);
  void AddTimeMicrosecondsGranularity(TimeDelta time);
  // `AddSamples` and `AddSamplesFromPickle` return false if some samples come from a bucket that
  // this histogram doesn't have.
  virtual bool AddSamples(const HistogramSamples& samples) = 0;
  virtual bool AddSamplesFromPickle(PickleIterator* pickle) = 0;

  virtual std::unique_ptr<HistogramSamples> SnapshotSamples() const = 0;
  virtual std::unique_ptr<HistogramSamples> SnapshotUnloggedSamples() const = 0;
  virtual void MarkSamplesAsLogged(const HistogramSamples& samples) = 0;
  // Returns a copy of the unlogged samples and marks them as logged. So each sample is in exactly
  // one delta.
  virtual std::unique_ptr<HistogramSamples> SnapshotDelta() = 0;
  // Returns the last delta, for callers that won't take another one. Unlike `SnapshotDelta`,
  // doesn't mark the samples as logged. So this also works if the persistent memory is read-only.
  std::unique_ptr<HistogramSamples> SnapshotFinalDelta() const { return SnapshotUnloggedSamples(); }
  // Checks the histogram and a snapshot of it. Returns `Inconsistency` bits for the faults.
  virtual uint32_t FindCorruption(const HistogramSamples& samples) const { return 0; }

  // Appends the histogram as text: a header line, and then a line with a bar for each bucket.
  virtual void WriteAscii(std::string* output) const;
  // Returns the histogram's "name" and the text that `WriteAscii` writes, which is split into
  // "header" and "body".
  virtual Value::Dict ToGraphDict() const;
  // Returns the "type" and, if the number of buckets is fixed, "min", "max" and "bucket_count".
  virtual Value::Dict GetParameters() const;
  // Writes the name, the flags, and all other arguments that are needed to create the same
  // histogram in another process.
  virtual void SerializeInfoImpl(Pickle* pickle) const;

 protected:
  // `name` must outlive the histogram.
  explicit HistogramBase(std::string_view name) : name_(name.substr(0, UINT16_MAX)) {}

 private:
  const std::string_view name_;
  std::atomic<uint16_t> flags_ = 0;
};

// The factory functions return this histogram if they can't or must not create the requested one.
// It discards all samples.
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

// A value that a thread can attach to the samples that it records. The callback that was set with
// `StatisticsRecorder::SetSampleCallback` receives it with each sample.
using HistogramContext = std::optional<const void*>;
HistogramContext GetThreadLocalHistogramContext();
void SetThreadLocalHistogramContext(HistogramContext context);

}  // namespace base

#endif  // BASE_METRICS_HISTOGRAM_BASE_H_
