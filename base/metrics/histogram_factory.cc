/*
 * Finds the registered histogram for a name, or creates and registers one, and hands it out only
 * if its shape fits the request. `Build` asks the `StatisticsRecorder` first. On a miss,
 * `CreateAndRegister` tries the global persistent allocator and falls back to the heap. The result
 * goes through `Matches` whether it was found or just registered, and `ReportMismatch` counts a
 * mismatch before the caller gets the `DummyHistogram`.
 */
#include "base/metrics/histogram_factory.h"

#include <algorithm>
#include <utility>

#include "base/core/histogram_functions.h"
#include "base/metrics/global_histogram_allocator.h"
#include "base/metrics/statistics_recorder.h"
#include "base/metrics/storage/inconsistency_report.h"

namespace base {
namespace {

constexpr char kMismatchHistogram[] = "Histogram.MismatchedConstructionArguments";

// If code requests one of these histograms with wrong arguments, a crash report is written, which
// shows where that code is.
constexpr std::string_view kWatchedNames[] = {"Inspector.Action",  "Inspector.Error",
                                              "Inspector.Launch",  "Inspector.Panel",
                                              "Inspector.Setting", "Inspector.Shortcut"};

HistogramBase* CreateAndRegister(const HistogramFactory& factory) {
  const HistogramKind& kind = factory.kind;
  const BucketRanges* const ranges =
      kind.create_ranges
          ? StatisticsRecorder::RegisterOrDeleteDuplicateRanges(kind.create_ranges(factory))
          : nullptr;

  GlobalHistogramAllocator* const allocator = GlobalHistogramAllocator::Get();
  RecordRef record = 0;
  std::unique_ptr<HistogramBase> histogram;
  if (allocator) {
    histogram =
        allocator->AllocateHistogram(kind.type, factory.name, factory.name_hash, factory.minimum,
                                     factory.maximum, ranges, factory.flags, &record);
  }
  // Taken before the fallback to the heap, so it is null if there is no persistent histogram. It
  // only serves to compare addresses below, since the object may be gone by then.
  const HistogramBase* const persistent = histogram.get();
  if (!histogram) {
    histogram =
        kind.heap_alloc(HistogramBase::GetPermanentName(factory.name), factory.name_hash, ranges);
    // The caller may have passed the persistent flag, but this histogram lives on the heap.
    histogram->SetFlags(factory.flags & ~HistogramBase::kIsPersistent);
  }

  // Another thread may have registered the same name since `Build` looked for it. Then that
  // histogram is returned, and the record allocated here is given up.
  HistogramBase* const registered =
      StatisticsRecorder::RegisterOrDeleteDuplicate(std::move(histogram));
  if (record) allocator->FinalizeHistogram(record, registered == persistent);
  return registered;
}

bool Matches(const HistogramBase& histogram, const HistogramFactory& factory) {
  return histogram.GetHistogramType() == factory.kind.type &&
         (!factory.kind.create_ranges ||
          histogram.HasConstructionArguments(factory.minimum, factory.maximum,
                                             factory.bucket_count));
}

void ReportMismatch(const HistogramFactory& factory) {
  // Persistent memory may contain a `kMismatchHistogram` of the wrong type. Recording a sample in
  // this histogram would be a mismatch, too, and would call this function again without end.
  if (factory.name == kMismatchHistogram) return;
  UmaHistogramSparse(kMismatchHistogram, factory.hash_as_sample());
  if (std::ranges::count(kWatchedNames, factory.name))
    ReportInconsistency({FROM_HERE, {{"BadHistogramArgs-mismatched", std::string(factory.name)}}});
}

}  // namespace

HistogramBase* HistogramFactory::Build() const {
  HistogramBase* histogram = StatisticsRecorder::FindHistogram(name_hash);
  if (!histogram) {
    if (!StatisticsRecorder::ShouldRecordHistogram(MetricHashAs32Bits(name_hash)))
      return DummyHistogram::GetInstance();
    histogram = CreateAndRegister(*this);
  }
  // Needed for a new histogram too, since another thread may have registered the name first, with
  // other arguments.
  if (Matches(*histogram, *this)) return histogram;
  ReportMismatch(*this);
  return DummyHistogram::GetInstance();
}

}  // namespace base
