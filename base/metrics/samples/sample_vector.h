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

// Has a counter for each bucket. As long as an `AtomicSingleSample` is enough, no memory is used
// for these counters. When they are needed, they are "mounted": their memory is allocated, or found
// if another process has already allocated it. The single sample is then moved to the counters.
//
// Any number of threads may record and read samples at the same time. Only mounting takes a lock.
// Values that are recorded or looked up must lie between the first and the last boundary.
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

  // Returns the counters if they already exist, and null otherwise.
  virtual Counter* MountExistingCountsStorage() const { return mounted_counts(); }
  // Allocates the counters. Is called only once, while the mounting lock is held. This
  // implementation allocates them on the heap.
  virtual Counter* CreateCountsStorageWhileLocked();

  Counter* mounted_counts() const { return counts_.load(std::memory_order_acquire); }
  // Mounts `counts`, unless other counters were mounted before. Returns the counters that are
  // mounted now.
  Counter* Mount(Counter* counts) const;

  size_t counts_size() const { return boundaries_.size() - 1; }
  int32_t GetCountAtIndex(size_t index) const;

 private:
  bool AddSubtractImpl(SampleCountIterator* iterator, Operator op) final;
  // Returns the index and the count of the iterator's current bucket, or std::nullopt if this
  // vector has no bucket with the same boundaries.
  std::optional<std::pair<size_t, int32_t>> ReadBucket(SampleCountIterator& iterator) const;

  Counter* MountCountsStorageAndMoveSingleSample();
  // If the counters are mounted, moves the single sample to them. Must be called after each change
  // of the single sample, since another thread may have mounted the counters at the same time. Then
  // there would be samples in both places, but readers look only at one of them.
  void MoveSingleSampleIfMounted();
  std::unique_ptr<SampleCountIterator> IteratorFor(AtomicSingleSample::Sample single,
                                                   bool extracts) const;

  const BucketRanges& ranges_;
  const std::span<const int32_t> boundaries_;
  // Whether every bucket except the last one counts only one value, which is equal to the index of
  // the bucket.
  const bool has_unit_buckets_;
  mutable std::atomic<Counter*> counts_ = nullptr;
  std::unique_ptr<Counter[]> heap_counts_;
};

// Keeps the samples on the heap. The text of `ToGraphDictImpl` also shows the mean and the empty
// buckets.
class SampleVector final : public SampleVectorBase {
 public:
  SampleVector(uint64_t id, const BucketRanges* ranges) : SampleVectorBase(id, ranges, nullptr) {}

  bool IsDefinitelyEmpty() const override;

 private:
  std::string GetAsciiHeader(std::string_view name, int32_t flags) const override;
  std::string GetAsciiBody() const override;
};

// Keeps the samples in persistent memory, where other processes may record samples, too. If the
// memory has no room for the counters, they are on the heap.
class PersistentSampleVector final : public SampleVectorBase {
 public:
  // `counts` must have room for a counter for each bucket. `name` is only used in reports.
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
