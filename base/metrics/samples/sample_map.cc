/*
 * Counts samples separately for each value, through pointers to counters that a subclass or this
 * class owns. A lookup tries `counters_` first, then imports, and creates a counter only if both
 * fail. Operations on all counters import everything before they start.
 */
#include "base/metrics/samples/sample_map.h"

namespace base {
namespace {

class SampleMapIterator final : public SampleCountIterator {
 public:
  SampleMapIterator(const SampleMap::Counters& counters, bool extracts)
      : entry_(counters.begin()), end_(counters.end()), extracts_(extracts) {
    SkipEmptyCounters();
  }

  bool Done() const override { return entry_ == end_; }
  void Next() override {
    ++entry_;
    SkipEmptyCounters();
  }
  void Get(int32_t* min, int64_t* max, int32_t* count) override {
    // The 64-bit maximum can't overflow: for the value 2147483647 it is 2147483648.
    const auto [value, counter] = *entry_;
    *min = value;
    *max = int64_t{value} + 1;
    *count = extracts_ ? counter->exchange(0) : counter->load();
  }

 private:
  // Called at the start and after each step, so that `Get` isn't offered a counter that was just
  // seen to be 0.
  void SkipEmptyCounters() {
    while (!Done() && *entry_->second == 0) ++entry_;
  }

  SampleMap::Counters::const_iterator entry_;
  const SampleMap::Counters::const_iterator end_;
  const bool extracts_;
};

}  // namespace

void SampleMap::Accumulate(int32_t value, int32_t count) {
  FindOrCreateCounter(value) += count;
  // The product needs 64 bits: 2000000 * 2000 is 4000000000, too much for an `int32_t`.
  IncreaseSumAndCount(int64_t{value} * count, count);
}

int32_t SampleMap::GetCount(int32_t value) const {
  const Counter* const counter = FindCounter(value);
  return counter ? counter->load() : 0;
}

int32_t SampleMap::TotalCount() const {
  // Adding in 64 bits avoids undefined signed overflow. Only the final conversion wraps around.
  int64_t total = 0;
  for (const auto& [value, counter] : AllCounters()) total += *counter;
  return static_cast<int32_t>(total);
}

std::unique_ptr<SampleCountIterator> SampleMap::Iterator() const {
  return std::make_unique<SampleMapIterator>(AllCounters(), /*extracts=*/false);
}

std::unique_ptr<SampleCountIterator> SampleMap::ExtractingIterator() {
  return std::make_unique<SampleMapIterator>(AllCounters(), /*extracts=*/true);
}

bool SampleMap::IsDefinitelyEmpty() const {
  // A counter that is back at 0 still makes this return false, as it stays in `counters_`.
  return HistogramSamples::IsDefinitelyEmpty() && counters_.empty();
}

bool SampleMap::AddSubtractImpl(SampleCountIterator* iterator, Operator op) {
  for (; !iterator->Done(); iterator->Next()) {
    int32_t min, count;
    int64_t max;
    iterator->Get(&min, &max, &count);
    // A bucket from 1 to 3 can't be stored, since it doesn't tell which value was recorded.
    if (max != int64_t{min} + 1) return false;
    FindOrCreateCounter(min) += Signed(count, op);
  }
  return true;
}

const SampleMap::Counters& SampleMap::AllCounters() const {
  ImportCounters(counters_, std::nullopt);
  return counters_;
}

SampleMap::Counter* SampleMap::FindCounter(int32_t value) const {
  auto found = counters_.find(value);
  if (found == counters_.end()) {
    // Reads only as far as needed. If the value isn't found, all available counters have been
    // imported.
    ImportCounters(counters_, value);
    found = counters_.find(value);
  }
  return found == counters_.end() ? nullptr : found->second;
}

SampleMap::Counter& SampleMap::FindOrCreateCounter(int32_t value) {
  if (Counter* const counter = FindCounter(value)) return *counter;
  // Other processes may create a counter for the same value at the same time. All processes use the
  // one that `ImportCounters` finds first.
  CreateCounter(value);
  // Searches again because `CreateCounter` doesn't return the counter, and the one found may be
  // that of another process.
  if (Counter* const counter = FindCounter(value)) return *counter;
  // A `std::forward_list` doesn't move its elements, so the pointers in `counters_` stay valid.
  return *(counters_[value] = &heap_counters_.emplace_front(0));
}

}  // namespace base
