#ifndef BASE_METRICS_SPARSE_HISTOGRAM_H_
#define BASE_METRICS_SPARSE_HISTOGRAM_H_

#include <memory>
#include <string_view>

#include "base/core/lock.h"
#include "base/metrics/histogram_base.h"

namespace base {

class PersistentHistogramAllocator;

// Counts each value by itself, for samples that are few but lie anywhere: error codes, hashes.
// Recording takes the histogram's lock.
class SparseHistogram final : public HistogramBase {
 public:
  // Never null and never deleted: the `DummyHistogram` if the name belongs to another kind.
  static HistogramBase* FactoryGet(std::string_view name, int32_t flags);

  // A histogram that nobody has registered. All arguments must outlive it.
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
