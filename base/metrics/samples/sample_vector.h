#ifndef BASE_METRICS_SAMPLES_SAMPLE_VECTOR_H_
#define BASE_METRICS_SAMPLES_SAMPLE_VECTOR_H_

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/metrics/samples/bucket_ranges.h"
#include "base/metrics/samples/histogram_samples.h"
#include "base/metrics/storage/persistent_memory_allocator.h"

namespace base {

// A counter for each bucket of some ranges. As long as the single sample suffices there are no
// counters; then they are mounted, once, and the single sample moves into them.
//
// Any number of threads may record and read at once. Only the mounting takes a lock. A value that
// is recorded or asked for must lie within the ranges.
class SampleVectorBase : public HistogramSamples {
 public:
  using Counter = std::atomic<int32_t>;

  void Accumulate(int32_t value, int32_t count) final;
  int32_t GetCount(int32_t value) const final;
  int32_t TotalCount() const final;
  std::unique_ptr<SampleCountIterator> Iterator() const final;
  std::unique_ptr<SampleCountIterator> ExtractingIterator() final;

  size_t FindBucketIndex(int32_t value) const;
  const BucketRanges& bucket_ranges() const { return ranges_; }
  bool is_mounted() const { return mounted_counts() != nullptr; }

 protected:
  // `ranges` must outlive the vector.
  SampleVectorBase(uint64_t id, const BucketRanges* ranges, Metadata* meta);

  // The counters if somebody has made them already, otherwise null.
  virtual Counter* MountExistingCountsStorage() const { return mounted_counts(); }
  // Called once, under the lock. These are on the heap.
  virtual Counter* CreateCountsStorageWhileLocked();

  Counter* mounted_counts() const { return counts_.load(std::memory_order_acquire); }
  // Returns the counters that are mounted now: `counts`, unless others came first.
  Counter* Mount(Counter* counts) const;

  size_t counts_size() const { return boundaries_.size() - 1; }
  int32_t GetCountAtIndex(size_t index) const;

 private:
  bool AddSubtractImpl(SampleCountIterator* iterator, Operator op) final;
  // The index and the count of the iterator's bucket, if this vector has such a one.
  std::optional<std::pair<size_t, int32_t>> ReadBucket(SampleCountIterator& iterator) const;

  Counter* MountCountsStorageAndMoveSingleSample();
  // For counters that were mounted while this thread wrote the single sample.
  void MoveSingleSampleIfMounted();
  std::unique_ptr<SampleCountIterator> IteratorFor(AtomicSingleSample::Sample single,
                                                   bool extracts) const;

  const BucketRanges& ranges_;
  const std::span<const int32_t> boundaries_;
  // Whether all buckets but the last hold one value each, which is their index.
  const bool has_unit_buckets_;
  mutable std::atomic<Counter*> counts_ = nullptr;
  std::unique_ptr<Counter[]> heap_counts_;
};

// Lives on the heap. Its text also shows the mean and the empty buckets.
class SampleVector final : public SampleVectorBase {
 public:
  SampleVector(uint64_t id, const BucketRanges* ranges) : SampleVectorBase(id, ranges, nullptr) {}

  bool IsDefinitelyEmpty() const override;

 private:
  std::string GetAsciiHeader(std::string_view name, int32_t flags) const override;
  std::string GetAsciiBody() const override;
};

// Lives in a persistent segment, where other processes may record too. If the segment has no room
// for the counters, they are on the heap.
class PersistentSampleVector final : public SampleVectorBase {
 public:
  // `counts` yields at least a counter for each bucket. `name` is for reports.
  PersistentSampleVector(std::string_view name, uint64_t id, const BucketRanges* ranges,
                         Metadata* meta, const DelayedPersistentAllocation& counts);

  bool IsDefinitelyEmpty() const override { NOTREACHED(); }

 private:
  Counter* MountExistingCountsStorage() const override;
  Counter* CreateCountsStorageWhileLocked() override;
  Counter* GetPersistentCounts() const;

  const DelayedPersistentAllocation persistent_counts_;
};

}  // namespace base

#endif  // BASE_METRICS_SAMPLES_SAMPLE_VECTOR_H_
