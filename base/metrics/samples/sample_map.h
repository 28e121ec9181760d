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

  // For subclasses that keep their counters somewhere else. Adds those counters to `counters` that
  // aren't in there yet: all of them or, if `until` is set, only until the counter for this value
  // is found.
  virtual void ImportCounters(Counters& counters, std::optional<int32_t> until) const {}
  // Tries to create a counter in the place where the subclass keeps them. The next `ImportCounters`
  // then finds it. If there is none after that, the counter is created on the heap.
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
