// Records varied samples in a histogram whose pointer the caller keeps. Compares this with as many
// atomic increments of a counter.

#include <atomic>
#include <vector>

#include "base/metrics/histogram.h"
#include "base/system/random.h"
#include "testing/bench.h"

int main() {
  constexpr int kPasses = 20;
  // The samples are of all magnitudes, and are too many for the processor to learn their order.
  std::vector<int32_t> samples(1 << 16);
  base::InsecureRandomGenerator random(1, 2);
  for (int32_t& sample : samples)
    sample = static_cast<int32_t>(random.RandUint64() % (2u << random.RandUint64() % 14));

  base::HistogramBase* const histogram = base::Histogram::FactoryGet("Bench", 1, 10'000, 50, 0);
  std::atomic<int64_t> counter = 0;
  testing::CompareWith(
      "an atomic increment",
      [&] {
        for (int pass = 0; pass < kPasses; ++pass)
          for (const int32_t sample : samples) histogram->Add(sample);
      },
      [&] {
        for (int pass = 0; pass < kPasses; ++pass)
          for (const int32_t sample : samples) counter.fetch_add(sample, std::memory_order_relaxed);
      });
  CHECK(histogram->SnapshotSamples()->sum() == counter);
}
