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

// A histogram as files hold it.
struct PersistentHistogramData {
  static constexpr uint32_t kTypeId = 0xf1645913;

  std::atomic<HistogramType> histogram_type;
  std::atomic<int32_t> flags;
  // These are 0 for a sparse histogram, whose counts are records of their own.
  std::atomic<int32_t> minimum;
  std::atomic<int32_t> maximum;
  std::atomic<uint32_t> bucket_count;
  // The boundaries, shared by the histograms that have the same.
  std::atomic<RecordRef> ranges_ref;
  std::atomic<uint32_t> ranges_checksum;
  // The unlogged counts and then the logged ones; 0 while the single samples suffice.
  std::atomic<RecordRef> counts_ref;

  HistogramSamples::Metadata samples_metadata;
  HistogramSamples::Metadata logged_metadata;
  // Goes on for as long as it takes, and ends with a zero.
  char name[8];
};
static_assert(sizeof(PersistentHistogramData) == 88);

// Keeps histograms in a persistent segment, where their samples outlive the process and others can
// read and add to them. The allocator must outlive its histograms. From any thread.
class PersistentHistogramAllocator {
 public:
  explicit PersistentHistogramAllocator(std::unique_ptr<PersistentMemoryAllocator> memory);
  virtual ~PersistentHistogramAllocator();

  PersistentMemoryAllocator& memory_allocator() const { return *memory_; }

  // A histogram in a new record, or null if the segment is full or corrupt. `ranges` is null for a
  // sparse one. If `ref` is set afterwards, `FinalizeHistogram` must follow.
  std::unique_ptr<HistogramBase> AllocateHistogram(HistogramType type, std::string_view name,
                                                   uint64_t name_hash, int32_t minimum,
                                                   int32_t maximum, const BucketRanges* ranges,
                                                   int32_t flags, RecordRef* ref);
  // Lets readers find the record if its histogram was `registered`, and otherwise gives it up.
  void FinalizeHistogram(RecordRef ref, bool registered);

  // The histogram of a record that anybody may have written, or null if that isn't sound.
  std::unique_ptr<HistogramBase> GetHistogram(RecordRef ref);

  PersistentSampleMapRecords GetSampleMapRecords(uint64_t id) { return {&sparse_data_, id}; }

  // Makes "UMA.PersistentAllocator.<name>.UsedPct" the segment's usage histogram, unless the name
  // is empty or the segment is only read.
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
