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

// The list of all histograms in the process. Each name has only one histogram, which is never
// deleted. If the process has persistent memory, each search also finds the histograms that other
// processes have created there.
//
// A program calls `Install` once. From then on, the functions of base/core/histogram_functions.h
// record samples. With the switch "--vmodule=statistics_recorder=1", all histograms are logged when
// the program exits.
//
// All functions are thread-safe.
class StatisticsRecorder {
 public:
  // An object that is notified of every sample of one histogram, on the sequence on which the
  // observer was added.
  class SampleObserver {
   public:
    virtual void OnSample(std::string_view name, uint64_t name_hash, int32_t sample) = 0;

   protected:
    virtual ~SampleObserver() = default;
  };

  // A function that is called for every sample of every histogram, on the thread that records the
  // sample.
  using SampleCallback = void (*)(std::string_view name, uint64_t name_hash, int32_t sample,
                                  HistogramContext context);
  // A function that returns whether a histogram may be created. `name_hash` is the
  // `HashMetricNameAs32Bits` of the histogram's name.
  using RecordChecker = bool (*)(uint32_t name_hash);

  // For tests. While the object exists, samples are recorded in a separate set of histograms, which
  // is empty at first. The process's persistent memory isn't used during that time. No other thread
  // may record samples while the object is created or destroyed.
  class ScopedForTesting;

  StatisticsRecorder() = delete;

  // Must be called after an `AtExitManager` was created and logging was initialised.
  static void Install();

  // Registers the argument and returns it. If an equal object is already registered, deletes the
  // argument and returns the registered object. Histograms are equal if they have the same name,
  // and ranges if they have the same boundaries.
  static HistogramBase* RegisterOrDeleteDuplicate(std::unique_ptr<HistogramBase> histogram);
  static const BucketRanges* RegisterOrDeleteDuplicateRanges(std::unique_ptr<BucketRanges> ranges);

  // Returns null if there is no histogram with this name.
  static HistogramBase* FindHistogram(uint64_t name_hash);
  // Returns the histograms in no particular order.
  static std::vector<HistogramBase*> GetHistograms(bool include_persistent = true,
                                                   int32_t excluded_flags = 0);
  static size_t GetHistogramCount();

  // Appends the texts of all histograms whose names contain `query`, sorted by name.
  static void WriteGraph(std::string_view query, std::string* output);

  // If no checker is set, all histograms are recorded.
  static void SetRecordChecker(RecordChecker checker);
  static bool ShouldRecordHistogram(uint32_t name_hash);

  // Replaces the callback, or removes it if `callback` is null.
  static void SetSampleCallback(SampleCallback callback);
  // The histogram with this name need not exist yet. An observer must be removed on the sequence on
  // which it was added, before it is destroyed.
  static void AddObserver(std::string_view name, SampleObserver* observer);
  static void RemoveObserver(std::string_view name, SampleObserver* observer);

  // Histograms call this after each sample. They must not hold a lock during the call.
  static void RunCallbacksIfAny(const HistogramBase& histogram, int32_t sample) {
    if (callbacks_are_active_.load(std::memory_order_relaxed)) [[unlikely]]
      FindAndRunHistogramCallbacks(histogram, sample);
  }

 private:
  struct Registry;

  // The caller must hold the recorder's lock.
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
