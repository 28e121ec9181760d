/*
 * Records samples into one of two sets, those not yet logged and those already logged, and moves
 * them from the first to the second when they are reported. New samples enter only the unlogged
 * set, so each is reported once as long as callers use either `SnapshotDelta` or an unlogged
 * snapshot followed by `MarkSamplesAsLogged`. Each access to the sets holds the histogram's lock,
 * while callbacks run without it.
 */
#include "base/metrics/sparse_histogram.h"

#include <utility>

#include "base/metrics/histogram_factory.h"
#include "base/metrics/persistent_histogram_allocator.h"
#include "base/metrics/samples/persistent_sample_map.h"
#include "base/metrics/samples/sample_map.h"
#include "base/metrics/statistics_recorder.h"
#include "base/metrics/storage/inconsistency_report.h"

namespace base {
namespace {

// Holds a histogram's lock. If an inconsistency is found while the lock is held, it is reported
// only after the lock has been released. Writing a report may record a sample in the same
// histogram, and would then wait for the lock forever.
class [[nodiscard]] ScopedAccess {
 public:
  explicit ScopedAccess(Lock& lock) : hold_(lock) {}

 private:
  // Members are destroyed in reverse order, so the lock is released before the deferred reports
  // are written. Swapping these two lines would write them while the lock is still held.
  const ScopedDeferredReports deferred_reports_;
  const AutoLock hold_;
};

std::unique_ptr<HistogramBase> HeapAlloc(std::string_view name, uint64_t id, const BucketRanges*) {
  return std::make_unique<SparseHistogram>(name, id, std::make_unique<SampleMap>(id),
                                           std::make_unique<SampleMap>(id));
}

constexpr HistogramKind kSparse = {HistogramType::kSparse, nullptr, &HeapAlloc};

}  // namespace

HistogramBase* SparseHistogram::FactoryGet(std::string_view name, int32_t flags) {
  return HistogramFactory{kSparse, name, flags}.Build();
}

std::unique_ptr<HistogramBase> SparseHistogram::PersistentCreate(
    PersistentHistogramAllocator* allocator, std::string_view name, uint64_t id,
    HistogramSamples::Metadata* meta, HistogramSamples::Metadata* logged_meta) {
  // The logged samples have another id than the unlogged ones, so that each map finds only its own
  // records.
  const auto make_map = [&](uint64_t map_id, HistogramSamples::Metadata* map_meta) {
    return std::make_unique<PersistentSampleMap>(map_id, allocator->GetSampleMapRecords(map_id),
                                                 map_meta);
  };
  // Only the logged map gets the changed id, and the histogram keeps `id` as its name hash. With
  // 40, the maps use the records of 40 and 41.
  return std::make_unique<SparseHistogram>(name, id, make_map(id, meta),
                                           make_map(id + 1, logged_meta));
}

SparseHistogram::SparseHistogram(std::string_view name, uint64_t id,
                                 std::unique_ptr<HistogramSamples> unlogged,
                                 std::unique_ptr<HistogramSamples> logged)
    : HistogramBase(name), id_(id), unlogged_(std::move(unlogged)), logged_(std::move(logged)) {}

void SparseHistogram::AddCount(Sample sample, Count count) {
  CHECK(count >= 1);
  {
    const ScopedAccess access(lock_);
    unlogged_->Accumulate(sample, count);
  }
  // Runs outside the block above, because a callback may record into this same histogram and would
  // wait for the lock.
  StatisticsRecorder::RunCallbacksIfAny(*this, sample);
}

bool SparseHistogram::AddSamples(const HistogramSamples& samples) {
  const ScopedAccess access(lock_);
  // Merged samples count as unlogged, so the next delta reports them too.
  return unlogged_->Add(samples);
}

bool SparseHistogram::AddSamplesFromPickle(PickleIterator* pickle) {
  const ScopedAccess access(lock_);
  return unlogged_->AddFromPickle(pickle);
}

std::unique_ptr<HistogramSamples> SparseHistogram::SnapshotSamples() const {
  auto snapshot = std::make_unique<SampleMap>(id_);
  // One hold covers both additions. If the lock were released in between, samples that are just
  // being marked as logged could be counted twice.
  const ScopedAccess access(lock_);
  snapshot->Add(*unlogged_);
  snapshot->Add(*logged_);
  return snapshot;
}

std::unique_ptr<HistogramSamples> SparseHistogram::SnapshotUnloggedSamples() const {
  auto snapshot = std::make_unique<SampleMap>(id_);
  const ScopedAccess access(lock_);
  snapshot->Add(*unlogged_);
  return snapshot;
}

// Expects samples from an earlier `SnapshotUnloggedSamples`, passed once. What was recorded since
// then stays unlogged: if the snapshot had 2 samples of a value and a third came later, 1 remains.
void SparseHistogram::MarkSamplesAsLogged(const HistogramSamples& samples) {
  const ScopedAccess access(lock_);
  unlogged_->Subtract(samples);
  logged_->Add(samples);
}

std::unique_ptr<HistogramSamples> SparseHistogram::SnapshotDelta() {
  auto delta = std::make_unique<SampleMap>(id_);
  const ScopedAccess access(lock_);
  // Takes the samples and empties the unlogged set in one step, so none can slip in between. The
  // logged set must then be filled from `delta`, as the source has nothing left.
  delta->Extract(*unlogged_);
  logged_->Add(*delta);
  return delta;
}

}  // namespace base
