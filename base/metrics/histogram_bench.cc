// Measures how long it takes to record a sample if the caller keeps the pointer to the histogram.
// Compares this with an increment of an atomic counter.

#include <atomic>
#include <vector>

#include "base/metrics/histogram.h"
#include "base/system/random.h"
#include "testing/bench.h"

int main() {
  constexpr int kPasses = 20;
  // The samples have very different magnitudes. There are too many of them for the processor's
  // branch prediction to learn their order.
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
