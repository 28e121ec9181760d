// Measures how long it takes to record a sample if the histogram is looked up by its name each
// time. Compares this with an increment of an atomic counter.

#include <atomic>
#include <thread>

#include "base/at_exit.h"
#include "base/core/histogram_functions.h"
#include "base/hash/metrics_hashes.h"
#include "base/metrics/statistics_recorder.h"
#include "testing/bench.h"

int main() {
  constexpr int kSamples = 300'000;
  constexpr char kName[] = "Scheduling.ThreadController.Bench.Any.Other";
  const base::AtExitManager at_exit;
  base::StatisticsRecorder::Install();
  // Locks are cheaper in a process that never had a second thread, so the benchmark starts one.
  std::thread([] {}).join();

  std::atomic<int32_t> counter = 0;
  testing::CompareWith(
      "an atomic increment",
      [&] {
        for (int i = 0; i < kSamples; ++i)
          base::UmaHistogramTimes(kName, base::Milliseconds(i * 37 % 10'000));
      },
      [&] {
        for (int i = 0; i < kSamples; ++i) counter.fetch_add(1, std::memory_order_relaxed);
      });
  const auto* const histogram =
      base::StatisticsRecorder::FindHistogram(base::HashMetricName(kName));
  CHECK(histogram->SnapshotSamples()->TotalCount() == counter);
}
