#ifndef BASE_METRICS_PERSISTENT_HISTOGRAM_ALLOCATOR_H_
#define BASE_METRICS_PERSISTENT_HISTOGRAM_ALLOCATOR_H_

#include <atomic>
#include <memory>
#include <string_view>

#include "base/metrics/histogram_base.h"
#include "base/metrics/samples/bucket_ranges.h"
#include "base/metrics/samples/persistent_sample_map.h"
#include "base/metrics/storage/persistent_memory_allocator.h"

namespace base {

// The record of a histogram in persistent memory. Files have this layout, so it must not change.
struct PersistentHistogramData {
  static constexpr uint32_t kTypeId = 0xf1645913;

  std::atomic<HistogramType> histogram_type;
  std::atomic<int32_t> flags;
  // The fields from here to `counts_ref` are 0 for a sparse histogram, which has a separate record
  // for each value that it counts.
  std::atomic<int32_t> minimum;
  std::atomic<int32_t> maximum;
  std::atomic<uint32_t> bucket_count;
  // The record with the boundaries of the buckets. Histograms with the same boundaries share it.
  std::atomic<RecordRef> ranges_ref;
  std::atomic<uint32_t> ranges_checksum;
  // The record with a count for each bucket: first the counts of unlogged samples, and then those
  // of logged ones. This is 0 as long as the `AtomicSingleSample`s in the metadata are enough.
  std::atomic<RecordRef> counts_ref;

  HistogramSamples::Metadata samples_metadata;
  HistogramSamples::Metadata logged_metadata;
  // The name, which ends with a zero byte. If it is longer than this array, it continues after the
  // end of this struct.
  char name[8];
};
static_assert(sizeof(PersistentHistogramData) == 88);

// Keeps histograms in persistent memory, where their samples outlive the process. Other processes
// can read these histograms and record samples in them. The allocator must outlive its histograms.
// Thread-safe.
class PersistentHistogramAllocator {
 public:
  explicit PersistentHistogramAllocator(std::unique_ptr<PersistentMemoryAllocator> memory);
  virtual ~PersistentHistogramAllocator();

  PersistentMemoryAllocator& memory_allocator() const { return *memory_; }

  // Creates a histogram in a new record. Returns null if the memory is full or corrupt. `ranges` is
  // null for a sparse histogram. If this function stores a reference in `ref`, the caller must pass
  // the reference to `FinalizeHistogram` afterwards, even if this function has returned null.
  std::unique_ptr<HistogramBase> AllocateHistogram(HistogramType type, std::string_view name,
                                                   uint64_t name_hash, int32_t minimum,
                                                   int32_t maximum, const BucketRanges* ranges,
                                                   int32_t flags, RecordRef* ref);
  // If the histogram was registered, makes its record iterable, so that other processes find it.
  // Otherwise the record is never used again.
  void FinalizeHistogram(RecordRef ref, bool registered);

  // Returns the histogram of a record that any process may have written, or null if the record
  // isn't valid.
  std::unique_ptr<HistogramBase> GetHistogram(RecordRef ref);

  PersistentSampleMapRecords GetSampleMapRecords(uint64_t id) { return {&sparse_data_, id}; }

  // Creates the histogram "UMA.PersistentAllocator.<name>.UsedPct" and passes it to
  // `PersistentMemoryAllocator::set_usage_histogram`. Does nothing if `name` is empty or the memory
  // is read-only.
  void CreateTrackingHistograms(std::string_view name);

 protected:
  RecordRef last_created() const { return last_created_; }

 private:
  RecordRef StoreRanges(const BucketRanges& ranges);
  const BucketRanges* LoadRanges(const PersistentHistogramData& data);
  std::unique_ptr<HistogramBase> CreateHistogram(PersistentHistogramData& data,
                                                 std::string_view name, uint64_t name_hash);
  std::unique_ptr<HistogramBase> CreateWithBuckets(PersistentHistogramData& data,
                                                   std::string_view name, uint64_t name_hash);

  const std::unique_ptr<PersistentMemoryAllocator> memory_;
  PersistentSparseHistogramDataManager sparse_data_;
  std::atomic<RecordRef> last_created_ = 0;
};

}  // namespace base

#endif  // BASE_METRICS_PERSISTENT_HISTOGRAM_ALLOCATOR_H_
