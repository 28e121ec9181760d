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

// Walks the buckets of a container that aren't empty, in ascending order. The container must
// outlive it.
class SampleCountIterator {
 public:
  virtual ~SampleCountIterator() = default;

  virtual bool Done() const = 0;

  // These only while not done. The bucket has the samples from `min` to below `max`.
  virtual void Next() = 0;
  virtual void Get(int32_t* min, int64_t* max, int32_t* count) = 0;
  // False if the container doesn't number its buckets.
  virtual bool GetBucketIndex(size_t* index) const { return false; }
};

// The iterator of a container that has one bucket in use, or with a count of 0 none.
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

// One bucket and its count in one word. Many histograms never see a second bucket, and so need no
// counters. Once they do, the word is disabled for good.
class AtomicSingleSample {
 public:
  struct Sample {
    uint16_t bucket = 0;
    uint16_t count = 0;
  };

  // A disabled word counts as empty.
  Sample Load() const;
  // Both return what the word held, and leave it empty or disabled.
  Sample Extract();
  Sample ExtractAndDisable();
  bool IsDisabled() const { return word_ == kDisabled; }

  // False, without any change, if the word is disabled, is used for another bucket, or can't hold
  // the result. `count` may be negative.
  [[nodiscard]] bool Accumulate(size_t bucket, int32_t count);

 private:
  static constexpr uint32_t kDisabled = 0xFFFFFFFF;

  static Sample Unpack(uint32_t word);

  std::atomic<uint32_t> word_ = 0;
};

// What all containers of samples share. Counts and sums that overflow wrap around.
class HistogramSamples {
 public:
  // Part of the files' format. The fields change one after the other, so a reader may find them a
  // few samples apart.
  struct Metadata {
    // The hash of the histogram's name.
    std::atomic<uint64_t> id = 0;
    std::atomic<int64_t> sum = 0;
    // What the buckets should add up to.
    std::atomic<int32_t> redundant_count = 0;
    AtomicSingleSample single_sample;
  };

  enum Operator { ADD, SUBTRACT };

  HistogramSamples(const HistogramSamples&) = delete;
  HistogramSamples& operator=(const HistogramSamples&) = delete;
  virtual ~HistogramSamples() = default;

  virtual void Accumulate(int32_t value, int32_t count) = 0;
  // The count of the bucket that `value` belongs to.
  virtual int32_t GetCount(int32_t value) const = 0;
  virtual int32_t TotalCount() const = 0;
  virtual std::unique_ptr<SampleCountIterator> Iterator() const = 0;
  // Empties each bucket as it is read.
  virtual std::unique_ptr<SampleCountIterator> ExtractingIterator() = 0;
  // A quick test that may miss. Asking a persistent container ends the process.
  virtual bool IsDefinitelyEmpty() const { return sum() == 0 && redundant_count() == 0; }

  // These are false at the first bucket that this container doesn't have. The buckets before it,
  // the sum and the redundant count are changed all the same.
  bool Add(const HistogramSamples& other);
  bool Subtract(const HistogramSamples& other);
  // Moves the samples here. What is recorded meanwhile is moved or stays, and is never lost.
  bool Extract(HistogramSamples& other);
  // Reads the sum (64 bits) and the redundant count, and then each bucket's minimum, maximum (64
  // bits) and count for as long as the pickle has them.
  bool AddFromPickle(PickleIterator* pickle);

  uint64_t id() const { return meta_->id.load(std::memory_order_relaxed); }
  int64_t sum() const { return meta_->sum.load(std::memory_order_relaxed); }
  int32_t redundant_count() const { return meta_->redundant_count.load(std::memory_order_relaxed); }

  // The samples as text: "name", a "header" line, and a "body" with a bar for each bucket.
  Value::Dict ToGraphDictImpl(std::string_view name, int32_t flags) const;

 protected:
  static constexpr int32_t kLineLength = 72;

  // Without `meta` the container has its own. Metadata that has an id keeps it and isn't written.
  explicit HistogramSamples(uint64_t id, Metadata* meta = nullptr);

  // Changes the buckets only.
  virtual bool AddSubtractImpl(SampleCountIterator* iterator, Operator op) = 0;
  static int32_t Signed(int32_t count, Operator op) {
    return op == ADD ? count : static_cast<int32_t>(-int64_t{count});
  }

  void IncreaseSumAndCount(int64_t sum, int32_t count) {
    meta_->sum.fetch_add(sum, std::memory_order_relaxed);
    meta_->redundant_count.fetch_add(count, std::memory_order_relaxed);
  }
  // False, without any change, if the single sample can't take it.
  bool AccumulateSingleSample(int32_t value, int32_t count, size_t bucket);
  AtomicSingleSample& single_sample() const { return meta_->single_sample; }

  virtual std::string GetAsciiHeader(std::string_view name, int32_t flags) const;
  virtual std::string GetAsciiBody() const;

  // The pieces of the text. `details` stand between the header's count and its flags.
  std::string ComposeAsciiHeader(std::string_view name, std::string_view details,
                                 int32_t flags) const;
  static std::string GetSimpleAsciiBucketRange(int32_t sample);
  static void WriteAsciiLabel(int32_t sample, size_t column_width, std::string* output);
  // What makes the longest bar fit a line.
  static double ScaleFor(int32_t largest_count);
  static void WriteAsciiBucketGraph(double scaled_count, int line_length, std::string* output);
  static void WriteAsciiBucketValue(int32_t count, double scaled_total, std::string* output);

 private:
  Metadata own_meta_;
  Metadata* const meta_;
};

static_assert(sizeof(HistogramSamples::Metadata) == 24);

// Takes everything and keeps nothing.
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
