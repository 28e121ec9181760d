#ifndef BASE_METRICS_SPARSE_HISTOGRAM_H_
#define BASE_METRICS_SPARSE_HISTOGRAM_H_

#include <memory>
#include <string_view>

#include "base/core/lock.h"
#include "base/metrics/histogram_base.h"

namespace base {

class PersistentHistogramAllocator;

// Counts each value separately. Use it for samples such as error codes: every number is possible,
// but only a few different ones occur. Recording a sample takes the histogram's lock.
class SparseHistogram final : public HistogramBase {
 public:
  // Returns the histogram with this name, and creates it if there is none. Never returns null. If
  // the name belongs to another kind of histogram, returns the `DummyHistogram`.
  static HistogramBase* FactoryGet(std::string_view name, int32_t flags);

  // Creates a histogram and doesn't register it. All arguments must outlive the histogram.
  static std::unique_ptr<HistogramBase> PersistentCreate(PersistentHistogramAllocator* allocator,
                                                         std::string_view name, uint64_t id,
                                                         HistogramSamples::Metadata* meta,
                                                         HistogramSamples::Metadata* logged_meta);

  SparseHistogram(std::string_view name, uint64_t id, std::unique_ptr<HistogramSamples> unlogged,
                  std::unique_ptr<HistogramSamples> logged);

  // HistogramBase:
  uint64_t name_hash() const override { return id_; }
  HistogramType GetHistogramType() const override { return HistogramType::kSparse; }
  bool HasConstructionArguments(Sample, Sample, size_t) const override { return false; }
  void AddCount(Sample sample, Count count) override;
  bool AddSamples(const HistogramSamples& samples) override;
  bool AddSamplesFromPickle(PickleIterator* pickle) override;
  std::unique_ptr<HistogramSamples> SnapshotSamples() const override;
  std::unique_ptr<HistogramSamples> SnapshotUnloggedSamples() const override;
  void MarkSamplesAsLogged(const HistogramSamples& samples) override;
  std::unique_ptr<HistogramSamples> SnapshotDelta() override;

 private:
  const uint64_t id_;
  mutable Lock lock_;
  const std::unique_ptr<HistogramSamples> unlogged_;
  const std::unique_ptr<HistogramSamples> logged_;
};

}  // namespace base

#endif  // BASE_METRICS_SPARSE_HISTOGRAM_H_
