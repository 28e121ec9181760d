/*
 * Keeps the counters of sparse histograms as records in persistent memory. One pass over the
 * memory serves many maps: `GetNextRecords` files each record it meets under its id, then returns
 * the entries for its own id that it hasn't returned before. `CreateNew` only publishes a record,
 * and its counter enters a map when `ImportCounters` next reads it.
 */
#include "base/metrics/samples/persistent_sample_map.h"

#include "base/core/check.h"
#include "base/metrics/storage/inconsistency_report.h"

namespace base {
namespace {

struct SampleRecord {
  static constexpr uint32_t kTypeId = 0x8fe6a6a0;

  uint64_t id;
  int32_t value;
  SampleMap::Counter count;
};
// 8 + 4 + 4 bytes, so there is no padding.
static_assert(sizeof(SampleRecord) == 16);

// `GetNextRecords` reads at least this many records while it holds the lock, so that later calls
// for other maps have less to read.
constexpr size_t kMinRecordsToLoad = 10;

}  // namespace

std::vector<PersistentSampleMapRecords::Entry> PersistentSampleMapRecords::GetNextRecords(
    std::optional<int32_t> until) {
  const AutoLock hold(manager_.lock_);
  // Adding entries for other ids leaves this reference valid, since a `std::map` doesn't move its
  // elements.
  const std::vector<Entry>& found = manager_.found_by_id_[id_];
  // After the minimum, the search goes on only while it has found nothing new for this id.
  for (size_t loaded = 0; loaded < kMinRecordsToLoad || found.size() == seen_; ++loaded) {
    const RecordRef ref = manager_.iterator_.GetNextOfType(SampleRecord::kTypeId);
    if (!ref) break;
    if (const auto* const record = manager_.allocator_->GetAsObject<SampleRecord>(ref))
      manager_.found_by_id_[record->id].push_back({ref, record->value});
  }

  std::vector<Entry> entries;
  while (seen_ < found.size()) {
    entries.push_back(found[seen_++]);
    // An empty `until` equals no value, so then all entries found so far are returned.
    if (entries.back().value == until) break;
  }
  return entries;
}

RecordRef PersistentSampleMapRecords::CreateNew(int32_t value) {
  PersistentMemoryAllocator& allocator = *manager_.allocator_;
  const RecordRef ref = allocator.Allocate(sizeof(SampleRecord), SampleRecord::kTypeId);
  if (auto* const record = allocator.GetAsObject<SampleRecord>(ref)) {
    record->id = id_;
    record->value = value;
    record->count = 0;
    // Must come after the fields are set, or others could find a record without its id and value.
    allocator.MakeIterable(ref);
    return ref;
  }
  if (!allocator.IsFull()) {
    const bool is_corrupt = allocator.IsCorrupt();
    ReportInconsistency({FROM_HERE,
                         {{"PersistentSampleMap-corrupted", is_corrupt ? "true" : "false"}},
                         is_corrupt ? "corrupt=1" : "corrupt=0"});
  }
  return 0;
}

SampleMap::Counter* PersistentSampleMapRecords::GetCounter(RecordRef ref) const {
  auto* const record = manager_.allocator_->GetAsObject<SampleRecord>(ref);
  return record ? &record->count : nullptr;
}

bool PersistentSampleMap::IsDefinitelyEmpty() const { NOTREACHED(); }

void PersistentSampleMap::ImportCounters(Counters& counters, std::optional<int32_t> until) const {
  while (!until || !counters.contains(*until)) {
    const auto entries = records_.GetNextRecords(until);
    if (entries.empty()) return;
    // If there are two records for a value, `try_emplace` keeps the counter of the first.
    for (const auto& [ref, value] : entries)
      if (Counter* const counter = records_.GetCounter(ref)) counters.try_emplace(value, counter);
  }
}

}  // namespace base
