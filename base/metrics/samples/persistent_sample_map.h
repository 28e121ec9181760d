#ifndef BASE_METRICS_SAMPLES_PERSISTENT_SAMPLE_MAP_H_
#define BASE_METRICS_SAMPLES_PERSISTENT_SAMPLE_MAP_H_

#include <map>
#include <optional>
#include <vector>

#include "base/core/lock.h"
#include "base/metrics/samples/sample_map.h"
#include "base/metrics/storage/persistent_memory_allocator.h"

namespace base {

// Finds the records in persistent memory that hold the counters of sparse histograms. Sorts them by
// the `PersistentSampleMap` to which they belong, so that the memory is searched only once for all
// of these maps. Thread-safe.
class PersistentSparseHistogramDataManager {
 public:
  explicit PersistentSparseHistogramDataManager(PersistentMemoryAllocator* allocator)
      : allocator_(allocator), iterator_(allocator) {}

 private:
  friend class PersistentSampleMapRecords;

  struct Entry {
    RecordRef ref;
    int32_t value;
  };

  PersistentMemoryAllocator* const allocator_;
  Lock lock_;
  PersistentMemoryAllocator::RecordIterator iterator_;
  std::map<uint64_t, std::vector<Entry>> found_by_id_;
};

// Gives one `PersistentSampleMap` access to the records with its counters. Not thread-safe.
class PersistentSampleMapRecords {
 public:
  using Entry = PersistentSparseHistogramDataManager::Entry;

  // `manager` must outlive the object.
  PersistentSampleMapRecords(PersistentSparseHistogramDataManager* manager, uint64_t id)
      : manager_(*manager), id_(id) {}

  // Returns some of the records that earlier calls haven't returned, or none if there are no more.
  // Stops after the record for the value `until`, if it finds this record.
  std::vector<Entry> GetNextRecords(std::optional<int32_t> until);
  // Creates a record for `value` with a count of 0 and makes it iterable, so that other processes
  // find it. Returns 0 if the memory is full or corrupt.
  RecordRef CreateNew(int32_t value);
  // Returns null if the record isn't valid.
  SampleMap::Counter* GetCounter(RecordRef ref) const;

 private:
  PersistentSparseHistogramDataManager& manager_;
  const uint64_t id_;
  size_t seen_ = 0;
};

// A map whose counters are records in persistent memory. All maps with the same id share these
// records, even if they are in different processes. If the memory has no room for the counter of a
// value, the counter is on the heap.
class PersistentSampleMap final : public SampleMap {
 public:
  PersistentSampleMap(uint64_t id, PersistentSampleMapRecords records, Metadata* meta)
      : SampleMap(id, meta), records_(records) {}

  bool IsDefinitelyEmpty() const override;

 private:
  void ImportCounters(Counters& counters, std::optional<int32_t> until) const override;
  void CreateCounter(int32_t value) override { records_.CreateNew(value); }

  mutable PersistentSampleMapRecords records_;
};

}  // namespace base

#endif  // BASE_METRICS_SAMPLES_PERSISTENT_SAMPLE_MAP_H_
