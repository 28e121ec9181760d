#ifndef BASE_CORE_HISTOGRAM_FUNCTIONS_H_
#define BASE_CORE_HISTOGRAM_FUNCTIONS_H_

#include <stddef.h>
#include <stdint.h>

#include <string_view>

#include "base/core/check.h"
#include "base/core/time_delta.h"

// Record samples of metrics. Each function names a histogram, sets its kind and its limits, and
// adds one sample. Any thread may call them at any time, and they report no errors. Samples are
// discarded until the process has a recorder (base/metrics/statistics_recorder.h).
namespace base {

// For these three functions, `name` must not be null.
void UmaHistogramBoolean(const char* name, bool sample);
void UmaHistogramExactLinear(const char* name, int32_t sample, int32_t exclusive_max);
void UmaHistogramSparse(const char* name, int32_t sample);

void UmaHistogramPercentage(std::string_view name, int32_t percent);
void UmaHistogramCounts100(std::string_view name, int32_t sample);
void UmaHistogramCounts10M(std::string_view name, int32_t sample);
void UmaHistogramCustomCounts(std::string_view name, int32_t sample, int32_t minimum,
                              int32_t maximum, uint32_t buckets);

// Record durations in milliseconds. The longest durations that these three functions distinguish
// are 10 seconds, 3 minutes and 1 hour.
void UmaHistogramTimes(std::string_view name, TimeDelta sample);
void UmaHistogramMediumTimes(std::string_view name, TimeDelta sample);
void UmaHistogramLongTimes(std::string_view name, TimeDelta sample);

// Record durations in milliseconds and in microseconds. `minimum` and `maximum` must be less than
// 2^31 of these units.
void UmaHistogramCustomTimes(std::string_view name, TimeDelta sample, TimeDelta minimum,
                             TimeDelta maximum, uint32_t buckets);
void UmaHistogramCustomMicrosecondsTimes(std::string_view name, TimeDelta sample, TimeDelta minimum,
                                         TimeDelta maximum, uint32_t buckets);

// Returns `value`, or the nearest number that fits into 32 bits.
constexpr int32_t SaturatedSample(int64_t value) {
  return static_cast<int32_t>(value < INT32_MIN   ? INT32_MIN
                              : value > INT32_MAX ? INT32_MAX
                                                  : value);
}

// A sample as the functions above pass it to the recorder. Boolean and sparse histograms have no
// limits: their last three members are 0.
struct NamedSample {
  enum class Kind { kExponential, kLinear, kBoolean, kSparse };

  std::string_view name;
  Kind kind;
  int32_t sample;
  int32_t minimum = 0;
  int32_t maximum = 0;
  size_t buckets = 0;
};

// Makes the functions above pass each sample to `recorder`, on the thread that records the sample.
// If `recorder` is null, samples are discarded. Returns the previous recorder.
using HistogramRecorder = void (*)(const NamedSample&);
HistogramRecorder SetHistogramRecorder(HistogramRecorder recorder);

}  // namespace base

#endif  // BASE_CORE_HISTOGRAM_FUNCTIONS_H_
