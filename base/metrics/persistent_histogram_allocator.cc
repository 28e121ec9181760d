/*
 * Stores histograms as records in persistent memory and builds histogram objects on top of such
 * records. A new histogram is first written to a record, while an existing record is first
 * checked; both paths then build the object from the record with the same code. Bucket boundaries
 * go into a separate record, whose reference is cached in the `BucketRanges` object. Other
 * processes may write to a record at any time, so ids and sizes are copied to locals before they
 * are checked.
 */
#include "base/metrics/persistent_histogram_allocator.h"

#include <string.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "base/hash/metrics_hashes.h"
#include "base/metrics/histogram.h"
#include "base/metrics/sparse_histogram.h"
#include "base/metrics/statistics_recorder.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

constexpr uint32_t kTypeIdRangesArray = 0xbcea225b;
constexpr uint32_t kTypeIdCountsArray = 0x53215531;
constexpr size_t kNameOffset = offsetof(PersistentHistogramData, name);

char* NameIn(PersistentHistogramData* data) { return reinterpret_cast<char*>(data) + kNameOffset; }

}  // namespace

// `sparse_data_` receives a plain pointer to the memory, so `memory_` must stay declared before
// it, to be initialized first and destroyed last.
PersistentHistogramAllocator::PersistentHistogramAllocator(
    std::unique_ptr<PersistentMemoryAllocator> memory)
    : memory_(std::move(memory)), sparse_data_(memory_.get()) {}

PersistentHistogramAllocator::~PersistentHistogramAllocator() = default;

std::unique_ptr<HistogramBase> PersistentHistogramAllocator::AllocateHistogram(
    HistogramType type, std::string_view name, uint64_t name_hash, int32_t minimum, int32_t maximum,
    const BucketRanges* ranges, int32_t flags, RecordRef* ref) {
  if (memory_->IsCorrupt()) return nullptr;
  constexpr uint32_t kTypeId = PersistentHistogramData::kTypeId;
  // The name starts at offset 80 of 88 bytes. With 5 characters it needs 80 + 5 + 1 = 86 bytes, so
  // the size of the struct applies, while 20 characters need 101.
  const size_t size = std::max(kNameOffset + name.size() + 1, sizeof(PersistentHistogramData));
  const RecordRef record = memory_->Allocate(size, kTypeId);
  void* const bytes = memory_->GetBlockData(record, kTypeId, size);
  if (!bytes) return nullptr;

  // This also supplies the zero byte after the name and a `counts_ref` of 0. The ids become 0 too,
  // which lets the `HistogramSamples` constructor fill them in.
  memset(bytes, 0, size);
  auto* const data = static_cast<PersistentHistogramData*>(bytes);
  name.copy(NameIn(data), name.size());
  data->histogram_type = type;
  data->flags = flags | HistogramBase::kIsPersistent;
  if (type != HistogramType::kSparse) {
    data->minimum = minimum;
    data->maximum = maximum;
    data->bucket_count = static_cast<uint32_t>(ranges->bucket_count());
    data->ranges_ref = StoreRanges(*ranges);
    data->ranges_checksum = ranges->checksum();
  }
  // Must precede `CreateHistogram`, which can still fail, so that the caller can retire the
  // record.
  if (ref) *ref = record;
  last_created_ = record;
  return CreateHistogram(*data, {NameIn(data), name.size()}, name_hash);
}

void PersistentHistogramAllocator::FinalizeHistogram(RecordRef ref, bool registered) {
  if (registered) {
    memory_->MakeIterable(ref);
  } else {
    // Without its type id, the record no longer matches lookups for a histogram.
    memory_->ChangeType(ref, 0, PersistentHistogramData::kTypeId);
  }
}

std::unique_ptr<HistogramBase> PersistentHistogramAllocator::GetHistogram(RecordRef ref) {
  size_t size = 0;
  auto* const data = memory_->GetAsObject<PersistentHistogramData>(ref, &size);
  if (!data) return nullptr;
  const std::string_view room(NameIn(data), size - kNameOffset);
  const std::string_view name = room.substr(0, room.find('\0'));
  // Without a zero byte, `name` would take up all of `room`. The check of the last byte rejects
  // that.
  if (name.empty() || room.back() != '\0') return nullptr;

  const uint64_t id = data->samples_metadata.id;
  const uint64_t logged_id = data->logged_metadata.id;
  const bool is_sparse = data->histogram_type == HistogramType::kSparse;
  // The hash ties the id to the name. A sparse histogram finds its records for single values by
  // id, so its logged samples need a different one: with id 1000, `logged_id` must be 1001, but
  // 1000 if there are buckets.
  if (id == 0 || logged_id == 0 || id != HashMetricName(name) || logged_id != id + is_sparse)
    return nullptr;
  return CreateHistogram(*data, name, id);
}

void PersistentHistogramAllocator::CreateTrackingHistograms(std::string_view name) {
  if (name.empty() || memory_->IsReadOnly()) return;
  memory_->set_usage_histogram(
      LinearHistogram::FactoryGet(StrCat({"UMA.PersistentAllocator.", name, ".UsedPct"}), 1, 101,
                                  21, HistogramBase::kUmaTargeted));
}

RecordRef PersistentHistogramAllocator::StoreRanges(const BucketRanges& ranges) {
  const std::span<const int32_t> values = ranges.values();
  // If the process has used several persistent memories, `persistent_reference` may refer to a
  // record in another one. So this compares the content of the record before reusing it.
  RecordRef ref = ranges.persistent_reference();
  const void* const known = memory_->GetBlockData(ref, kTypeIdRangesArray, values.size_bytes());
  if (known && memcmp(known, values.data(), values.size_bytes()) == 0) return ref;

  ref = memory_->Allocate(values.size_bytes(), kTypeIdRangesArray);
  void* const copy = memory_->GetBlockData(ref, kTypeIdRangesArray, values.size_bytes());
  if (!copy) return 0;
  memcpy(copy, values.data(), values.size_bytes());
  // Set only after the copy is complete. A thread that saw the reference earlier could find
  // different content and store the boundaries again.
  ranges.set_persistent_reference(ref);
  return ref;
}

const BucketRanges* PersistentHistogramAllocator::LoadRanges(const PersistentHistogramData& data) {
  // Read once, because another process could change the field between the size check and the later
  // uses.
  const size_t bucket_count = data.bucket_count;
  const size_t size = bucket_count + 1;
  const auto* const values = static_cast<const int32_t*>(
      memory_->GetBlockData(data.ranges_ref, kTypeIdRangesArray, size * sizeof(int32_t)));
  if (!values || bucket_count < 2) return nullptr;

  auto ranges = std::make_unique<BucketRanges>(std::vector(values, values + size));
  // The constructor leaves the object empty if the values don't rise, so the size must be compared
  // before `range` is called, whose `CHECK` would fail. For example, the boundaries 0, 1, 8, 64
  // and 2^31 - 1 make 4 buckets, with `range(1)` = 1 as minimum and `range(3)` = 64 as maximum.
  if (ranges->size() != size || ranges->checksum() != data.ranges_checksum ||
      ranges->range(1) != data.minimum || ranges->range(bucket_count - 1) != data.maximum) {
    return nullptr;
  }
  // The boundaries must span all samples. Otherwise some samples would belong to no bucket.
  if (ranges->range(0) != 0 || ranges->range(bucket_count) != HistogramBase::kSampleMax)
    return nullptr;
  return StatisticsRecorder::RegisterOrDeleteDuplicateRanges(std::move(ranges));
}

std::unique_ptr<HistogramBase> PersistentHistogramAllocator::CreateHistogram(
    PersistentHistogramData& data, std::string_view name, uint64_t name_hash) {
  std::unique_ptr<HistogramBase> histogram =
      data.histogram_type == HistogramType::kSparse
          ? SparseHistogram::PersistentCreate(this, name, name_hash, &data.samples_metadata,
                                              &data.logged_metadata)
          : CreateWithBuckets(data, name, name_hash);
  if (histogram) histogram->SetFlags(data.flags);
  return histogram;
}

std::unique_ptr<HistogramBase> PersistentHistogramAllocator::CreateWithBuckets(
    PersistentHistogramData& data, std::string_view name, uint64_t name_hash) {
  const BucketRanges* const ranges = LoadRanges(data);
  if (!ranges) return nullptr;
  const size_t half = ranges->bucket_count() * sizeof(HistogramBase::Count);
  const RecordRef counts_ref = data.counts_ref;
  if (counts_ref && !memory_->GetBlockData(counts_ref, kTypeIdCountsArray, 2 * half))
    return nullptr;

  const auto counts_from = [&](size_t offset) {
    // Both halves share `counts_ref` and the full size, so one record serves both. With 8 buckets
    // and 4-byte counts, the logged counts start at byte 32 of 64.
    return DelayedPersistentAllocation(memory_.get(), &data.counts_ref, kTypeIdCountsArray,
                                       2 * half, offset);
  };
  return Histogram::PersistentCreate(data.histogram_type,
                                     {name, name_hash, ranges, counts_from(0), counts_from(half),
                                      &data.samples_metadata, &data.logged_metadata});
}

}  // namespace base
