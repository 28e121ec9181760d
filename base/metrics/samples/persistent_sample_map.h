#ifndef BASE_METRICS_SAMPLES_PERSISTENT_SAMPLE_MAP_H_
#define BASE_METRICS_SAMPLES_PERSISTENT_SAMPLE_MAP_H_

#include <map>
#include <optional>
#include <vector>

#include "base/core/lock.h"
#include "base/metrics/samples/sample_map.h"
#include "base/metrics/storage/persistent_memory_allocator.h"

namespace base {

// Sorts the sample records of a segment by the map that they belong to, so that the segment is
// walked once for all maps. From any thread.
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

// The sample records of one map. Used by one thread at a time.
class PersistentSampleMapRecords {
 public:
  using Entry = PersistentSparseHistogramDataManager::Entry;

  // `manager` must outlive the object.
  PersistentSampleMapRecords(PersistentSparseHistogramDataManager* manager, uint64_t id)
      : manager_(*manager), id_(id) {}

  // Some records that weren't handed out yet, and none behind the first for `until`. Empty when
  // there are no more.
  std::vector<Entry> GetNextRecords(std::optional<int32_t> until);
  // An iterable record with a count of 0, or 0 if the segment is full or corrupt.
  RecordRef CreateNew(int32_t value);
  // Null if the record can't be read.
  SampleMap::Counter* GetCounter(RecordRef ref) const;

 private:
  PersistentSparseHistogramDataManager& manager_;
  const uint64_t id_;
  size_t seen_ = 0;
};

// A map whose counters are records of a persistent segment, shared with all maps of the same id in
// any process. Values for which the segment has no room are counted on the heap.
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
