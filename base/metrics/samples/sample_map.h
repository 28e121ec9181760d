#ifndef BASE_METRICS_SAMPLES_SAMPLE_MAP_H_
#define BASE_METRICS_SAMPLES_SAMPLE_MAP_H_

#include <atomic>
#include <forward_list>
#include <map>
#include <memory>
#include <optional>

#include "base/metrics/samples/histogram_samples.h"

namespace base {

// Has a counter for each value that was recorded. Not thread-safe.
class SampleMap : public HistogramSamples {
 public:
  using Counter = std::atomic<int32_t>;
  using Counters = std::map<int32_t, Counter*>;

  explicit SampleMap(uint64_t id) : HistogramSamples(id) {}

  void Accumulate(int32_t value, int32_t count) final;
  int32_t GetCount(int32_t value) const final;
  int32_t TotalCount() const final;
  std::unique_ptr<SampleCountIterator> Iterator() const final;
  std::unique_ptr<SampleCountIterator> ExtractingIterator() final;
  bool IsDefinitelyEmpty() const override;

 protected:
  SampleMap(uint64_t id, Metadata* meta) : HistogramSamples(id, meta) {}

  // Looks for counters that a subclass keeps elsewhere, for example in persistent memory, and adds
  // them to `counters`. If `until` is set, may stop as soon as `counters` contains the counter for
  // this value. The base class keeps no counters elsewhere, so this implementation does nothing.
  virtual void ImportCounters(Counters& counters, std::optional<int32_t> until) const {}
  // Tries to create a counter for `value` where the subclass keeps its counters. The next call of
  // `ImportCounters` should find this counter. If it doesn't, the base class creates the counter on
  // the heap.
  virtual void CreateCounter(int32_t value) {}

 private:
  bool AddSubtractImpl(SampleCountIterator* iterator, Operator op) final;

  const Counters& AllCounters() const;
  Counter* FindCounter(int32_t value) const;
  Counter& FindOrCreateCounter(int32_t value);

  mutable Counters counters_;
  std::forward_list<Counter> heap_counters_;
};

}  // namespace base

#endif  // BASE_METRICS_SAMPLES_SAMPLE_MAP_H_
