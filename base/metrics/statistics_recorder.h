#ifndef BASE_METRICS_STATISTICS_RECORDER_H_
#define BASE_METRICS_STATISTICS_RECORDER_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/core/histogram_functions.h"
#include "base/metrics/histogram_base.h"
#include "base/metrics/samples/bucket_ranges.h"

namespace base {

class GlobalHistogramAllocator;

// Knows all histograms of the process: one for each name, kept for ever. If the process has a
// persistent segment, the histograms that others have put there join them with every look-up.
//
// A program calls `Install` once; then the functions of base/core/histogram_functions.h record.
// With the switch "--vmodule=statistics_recorder=1" the log shows all histograms at exit.
//
// Everything may be called on any thread.
class StatisticsRecorder {
 public:
  // Is told of the samples of one histogram, on the sequence that added it.
  class SampleObserver {
   public:
    virtual void OnSample(std::string_view name, uint64_t name_hash, int32_t sample) = 0;

   protected:
    virtual ~SampleObserver() = default;
  };

  // Gets the samples of all histograms, on the thread that records them.
  using SampleCallback = void (*)(std::string_view name, uint64_t name_hash, int32_t sample,
                                  HistogramContext context);
  // Whether the histogram with this short name hash is to be made.
  using RecordChecker = bool (*)(uint32_t name_hash);

  // For a test: within the scope samples are recorded, and the process begins without histograms
  // and without a persistent segment. No other thread may record while it begins and ends.
  class ScopedForTesting;

  StatisticsRecorder() = delete;

  // Needs an `AtExitManager`, and logging that is initialised.
  static void Install();

  // Both return what is registered afterwards: the argument, or an earlier one with the same name
  // or the same boundaries.
  static HistogramBase* RegisterOrDeleteDuplicate(std::unique_ptr<HistogramBase> histogram);
  static const BucketRanges* RegisterOrDeleteDuplicateRanges(std::unique_ptr<BucketRanges> ranges);

  // Null if there is none.
  static HistogramBase* FindHistogram(uint64_t name_hash);
  // In no particular order.
  static std::vector<HistogramBase*> GetHistograms(bool include_persistent = true,
                                                   int32_t excluded_flags = 0);
  static size_t GetHistogramCount();

  // Appends the text of the histograms whose name contains `query`, in the order of their names.
  static void WriteGraph(std::string_view query, std::string* output);

  // Without a checker everything is recorded.
  static void SetRecordChecker(RecordChecker checker);
  static bool ShouldRecordHistogram(uint32_t name_hash);

  // Null for none.
  static void SetSampleCallback(SampleCallback callback);
  // The histogram need not exist yet. An observer is removed on its sequence before it goes.
  static void AddObserver(std::string_view name, SampleObserver* observer);
  static void RemoveObserver(std::string_view name, SampleObserver* observer);

  // For histograms, after each sample and without a lock.
  static void RunCallbacksIfAny(const HistogramBase& histogram, int32_t sample) {
    if (callbacks_are_active_.load(std::memory_order_relaxed)) [[unlikely]]
      FindAndRunHistogramCallbacks(histogram, sample);
  }

 private:
  struct Registry;

  // Under the lock.
  static Registry& GetRegistry();
  static void FindAndRunHistogramCallbacks(const HistogramBase& histogram, int32_t sample);

  static constinit inline Registry* registry_ = nullptr;
  static constinit inline std::atomic<bool> callbacks_are_active_ = false;
};

class [[nodiscard]] StatisticsRecorder::ScopedForTesting {
 public:
  ScopedForTesting();
  ScopedForTesting(const ScopedForTesting&) = delete;
  ScopedForTesting& operator=(const ScopedForTesting&) = delete;
  ~ScopedForTesting();

 private:
  Registry* const previous_registry_;
  GlobalHistogramAllocator* const previous_allocator_;
  const HistogramRecorder previous_recorder_;
};

}  // namespace base

#endif  // BASE_METRICS_STATISTICS_RECORDER_H_
