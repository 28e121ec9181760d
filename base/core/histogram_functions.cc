/*
 * Turns each call into a `NamedSample` and passes it to the process's recorder on the calling
 * thread. Times are converted to whole units and go on as custom counts; all kinds end in
 * `Record`. The only shared state is the atomic pointer to the recorder.
 */
#include "base/core/histogram_functions.h"

#include <atomic>

namespace base {
namespace {

using enum NamedSample::Kind;

constexpr uint32_t kUsualBuckets = 50;

constinit std::atomic<HistogramRecorder> g_recorder = nullptr;

void Record(const NamedSample& sample) {
  // Loaded once, so that the null check and the call use the same recorder even if another thread
  // replaces it in between.
  if (const HistogramRecorder recorder = g_recorder.load(std::memory_order_acquire))
    recorder(sample);
}

}  // namespace

void UmaHistogramBoolean(const char* name, bool sample) {
  // Checked before the `std::string_view` in the sample is built, because building one from a null
  // pointer is undefined.
  CHECK(name);
  Record({name, kBoolean, sample});
}

void UmaHistogramExactLinear(const char* name, int32_t sample, int32_t exclusive_max) {
  CHECK(name);
  // An `exclusive_max` of 5 gives the limits 1 and 5 and 6 buckets. The cast comes before the
  // addition, so INT32_MAX doesn't overflow.
  Record({name, kLinear, sample, 1, exclusive_max, static_cast<size_t>(exclusive_max) + 1});
}

void UmaHistogramSparse(const char* name, int32_t sample) {
  CHECK(name);
  Record({name, kSparse, sample});
}

void UmaHistogramPercentage(std::string_view name, int32_t percent) {
  Record({name, kLinear, percent, 1, 101, 102});
}

void UmaHistogramCounts100(std::string_view name, int32_t sample) {
  UmaHistogramCustomCounts(name, sample, 1, 100, kUsualBuckets);
}

void UmaHistogramCounts10M(std::string_view name, int32_t sample) {
  UmaHistogramCustomCounts(name, sample, 1, 10'000'000, kUsualBuckets);
}

void UmaHistogramCustomCounts(std::string_view name, int32_t sample, int32_t minimum,
                              int32_t maximum, uint32_t buckets) {
  Record({name, kExponential, sample, minimum, maximum, buckets});
}

void UmaHistogramTimes(std::string_view name, TimeDelta sample) {
  UmaHistogramCustomTimes(name, sample, Milliseconds(1), Seconds(10), kUsualBuckets);
}

void UmaHistogramMediumTimes(std::string_view name, TimeDelta sample) {
  UmaHistogramCustomTimes(name, sample, Milliseconds(1), Minutes(3), kUsualBuckets);
}

void UmaHistogramLongTimes(std::string_view name, TimeDelta sample) {
  UmaHistogramCustomTimes(name, sample, Milliseconds(1), Hours(1), kUsualBuckets);
}

void UmaHistogramCustomTimes(std::string_view name, TimeDelta sample, TimeDelta minimum,
                             TimeDelta maximum, uint32_t buckets) {
  // Only the sample is saturated: 30 days are 2,592,000,000 ms, which becomes 2,147,483,647.
  UmaHistogramCustomCounts(name, SaturatedSample(sample.InMilliseconds()),
                           static_cast<int32_t>(minimum.InMilliseconds()),
                           static_cast<int32_t>(maximum.InMilliseconds()), buckets);
}

void UmaHistogramCustomMicrosecondsTimes(std::string_view name, TimeDelta sample, TimeDelta minimum,
                                         TimeDelta maximum, uint32_t buckets) {
  UmaHistogramCustomCounts(name, SaturatedSample(sample.InMicroseconds()),
                           static_cast<int32_t>(minimum.InMicroseconds()),
                           static_cast<int32_t>(maximum.InMicroseconds()), buckets);
}

// Another thread may have loaded the previous recorder just before the exchange, and may still
// call it after this returns.
HistogramRecorder SetHistogramRecorder(HistogramRecorder recorder) {
  return g_recorder.exchange(recorder);
}

}  // namespace base
