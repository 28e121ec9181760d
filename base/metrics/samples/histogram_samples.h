#ifndef BASE_METRICS_SAMPLES_HISTOGRAM_SAMPLES_H_
#define BASE_METRICS_SAMPLES_HISTOGRAM_SAMPLES_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "base/values/values.h"

namespace base {

class PickleIterator;

// Goes through the buckets of a container that aren't empty, in ascending order. The container must
// outlive the iterator.
class SampleCountIterator {
 public:
  virtual ~SampleCountIterator() = default;

  virtual bool Done() const = 0;

  // `Next` and `Get` may be called only while `Done` returns false. The current bucket counts the
  // samples from `min` to just below `max`.
  virtual void Next() = 0;
  virtual void Get(int32_t* min, int64_t* max, int32_t* count) = 0;
  // Returns false if the buckets of this container have no indexes.
  virtual bool GetBucketIndex(size_t* index) const { return false; }
};

// The iterator of a container in which at most one bucket has samples. If `count` is 0, the
// container is empty.
class SingleSampleIterator final : public SampleCountIterator {
 public:
  static constexpr size_t kUnknownBucket = SIZE_MAX;

  SingleSampleIterator() = default;
  SingleSampleIterator(int32_t min, int64_t max, int32_t count, size_t bucket)
      : min_(min), max_(max), count_(count), bucket_(bucket) {}

  bool Done() const override { return count_ == 0; }
  void Next() override { count_ = 0; }
  void Get(int32_t* min, int64_t* max, int32_t* count) override;
  bool GetBucketIndex(size_t* index) const override;

 private:
  int32_t min_ = 0;
  int64_t max_ = 0;
  int32_t count_ = 0;
  size_t bucket_ = kUnknownBucket;
};

// Stores the index and the count of one bucket in a single 32-bit word. Many histograms only ever
// get samples for one bucket, and so need no memory for other counters. When samples for a second
// bucket arrive, the word is disabled for ever, and the container uses a counter for each bucket.
class AtomicSingleSample {
 public:
  struct Sample {
    uint16_t bucket = 0;
    uint16_t count = 0;
  };

  // Returns a count of 0 if the word is disabled.
  Sample Load() const;
  // `Extract` and `ExtractAndDisable` return what the word contains. `Extract` then empties the
  // word, and `ExtractAndDisable` disables it.
  Sample Extract();
  Sample ExtractAndDisable();
  bool IsDisabled() const { return word_ == kDisabled; }

  // Adds `count`, which may be negative, to the count of `bucket`. Changes nothing and returns
  // false if the word is disabled, is used for another bucket, or can't hold the new count.
  [[nodiscard]] bool Accumulate(size_t bucket, int32_t count);

 private:
  static constexpr uint32_t kDisabled = 0xFFFFFFFF;

  static Sample Unpack(uint32_t word);

  std::atomic<uint32_t> word_ = 0;
};

// The base class of all containers of samples. If a count or a sum overflows, it wraps around.
class HistogramSamples {
 public:
  // Files contain this struct, so its layout must not change. The fields are changed one after the
  // other. So while another thread records a sample, some fields may already include this sample,
  // and others not yet.
  struct Metadata {
    // The hash of the histogram's name.
    std::atomic<uint64_t> id = 0;
    std::atomic<int64_t> sum = 0;
    // The number of samples. If nothing is corrupt, the counts of all buckets add up to it.
    std::atomic<int32_t> redundant_count = 0;
    AtomicSingleSample single_sample;
  };

  enum Operator { ADD, SUBTRACT };

  HistogramSamples(const HistogramSamples&) = delete;
  HistogramSamples& operator=(const HistogramSamples&) = delete;
  virtual ~HistogramSamples() = default;

  virtual void Accumulate(int32_t value, int32_t count) = 0;
  // Returns the count of the bucket to which `value` belongs.
  virtual int32_t GetCount(int32_t value) const = 0;
  virtual int32_t TotalCount() const = 0;
  virtual std::unique_ptr<SampleCountIterator> Iterator() const = 0;
  // Returns an iterator that empties each bucket when `Get` has read it.
  virtual std::unique_ptr<SampleCountIterator> ExtractingIterator() = 0;
  // Quickly tests whether the container is empty. May return false even if it is empty. Terminates
  // the process if the samples are in persistent memory.
  virtual bool IsDefinitelyEmpty() const { return sum() == 0 && redundant_count() == 0; }

  // `Add` and `Subtract` return false if `other` has samples in a bucket that this container lacks.
  // The sum, the redundant count and some buckets have then already changed.
  bool Add(const HistogramSamples& other);
  bool Subtract(const HistogramSamples& other);
  // Moves the samples of `other` to this container. If samples are recorded in `other` at the same
  // time, each of them is moved or stays, but none is lost.
  bool Extract(HistogramSamples& other);
  // Adds the samples of a pickle. The pickle contains the sum (64 bits) and the redundant count,
  // and then the minimum, the maximum (64 bits) and the count of each bucket.
  bool AddFromPickle(PickleIterator* pickle);

  uint64_t id() const { return meta_->id.load(std::memory_order_relaxed); }
  int64_t sum() const { return meta_->sum.load(std::memory_order_relaxed); }
  int32_t redundant_count() const { return meta_->redundant_count.load(std::memory_order_relaxed); }

  // Returns the samples as text: the "name", a "header" line, and a "body" with a bar for each
  // bucket.
  Value::Dict ToGraphDictImpl(std::string_view name, int32_t flags) const;

 protected:
  static constexpr int32_t kLineLength = 72;

  // If `meta` is null, the container has metadata of its own. If `meta` already has an id, this id
  // stays and `id` is ignored.
  explicit HistogramSamples(uint64_t id, Metadata* meta = nullptr);

  // Adds the counts of the iterator's buckets to those of this container, or subtracts them.
  // Doesn't change the sum and the redundant count.
  virtual bool AddSubtractImpl(SampleCountIterator* iterator, Operator op) = 0;
  static int32_t Signed(int32_t count, Operator op) {
    return op == ADD ? count : static_cast<int32_t>(-int64_t{count});
  }

  void IncreaseSumAndCount(int64_t sum, int32_t count) {
    meta_->sum.fetch_add(sum, std::memory_order_relaxed);
    meta_->redundant_count.fetch_add(count, std::memory_order_relaxed);
  }
  // Adds `count` samples to the `AtomicSingleSample`. Changes nothing and returns false if it can't
  // store them.
  bool AccumulateSingleSample(int32_t value, int32_t count, size_t bucket);
  AtomicSingleSample& single_sample() const { return meta_->single_sample; }

  virtual std::string GetAsciiHeader(std::string_view name, int32_t flags) const;
  virtual std::string GetAsciiBody() const;

  // Returns the header line. `details` is put between the number of samples and the flags.
  std::string ComposeAsciiHeader(std::string_view name, std::string_view details,
                                 int32_t flags) const;
  static std::string GetSimpleAsciiBucketRange(int32_t sample);
  static void WriteAsciiLabel(int32_t sample, size_t column_width, std::string* output);
  // Returns the factor that shortens all bars so that the longest one fits into a line.
  static double ScaleFor(int32_t largest_count);
  static void WriteAsciiBucketGraph(double scaled_count, int line_length, std::string* output);
  static void WriteAsciiBucketValue(int32_t count, double scaled_total, std::string* output);

 private:
  Metadata own_meta_;
  Metadata* const meta_;
};

static_assert(sizeof(HistogramSamples::Metadata) == 24);

// Discards all samples.
class DummySampleVector final : public HistogramSamples {
 public:
  DummySampleVector() : HistogramSamples(0) {}

  void Accumulate(int32_t value, int32_t count) override {}
  int32_t GetCount(int32_t value) const override { return 0; }
  int32_t TotalCount() const override { return 0; }
  std::unique_ptr<SampleCountIterator> Iterator() const override {
    return std::make_unique<SingleSampleIterator>();
  }
  std::unique_ptr<SampleCountIterator> ExtractingIterator() override { return Iterator(); }

 private:
  bool AddSubtractImpl(SampleCountIterator* iterator, Operator op) override { return true; }
};

}  // namespace base

#endif  // BASE_METRICS_SAMPLES_HISTOGRAM_SAMPLES_H_
