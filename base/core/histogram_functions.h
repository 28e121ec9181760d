#ifndef BASE_CORE_HISTOGRAM_FUNCTIONS_H_
#define BASE_CORE_HISTOGRAM_FUNCTIONS_H_

#include <stddef.h>
#include <stdint.h>

#include <string_view>

#include "base/core/check.h"
#include "base/core/time_delta.h"

// One call records one sample of a metric: each names the histogram, fixes its kind and
// limits, and adds the sample. May be called from any thread at any time and never fails
// visibly. Samples are discarded while the process has no recorder; see
// base/metrics/statistics_recorder.h.
namespace base {

// These names must not be null.
void UmaHistogramBoolean(const char* name, bool sample);
void UmaHistogramExactLinear(const char* name, int32_t sample, int32_t exclusive_max);
void UmaHistogramSparse(const char* name, int32_t sample);

void UmaHistogramPercentage(std::string_view name, int32_t percent);
void UmaHistogramCounts100(std::string_view name, int32_t sample);
void UmaHistogramCounts10M(std::string_view name, int32_t sample);
void UmaHistogramCustomCounts(std::string_view name, int32_t sample, int32_t minimum,
                              int32_t maximum, uint32_t buckets);

// Up to 10 seconds, 3 minutes and 1 hour, in milliseconds.
void UmaHistogramTimes(std::string_view name, TimeDelta sample);
void UmaHistogramMediumTimes(std::string_view name, TimeDelta sample);
void UmaHistogramLongTimes(std::string_view name, TimeDelta sample);

// The limits must be below 2^31 milliseconds or microseconds.
void UmaHistogramCustomTimes(std::string_view name, TimeDelta sample, TimeDelta minimum,
                             TimeDelta maximum, uint32_t buckets);
void UmaHistogramCustomMicrosecondsTimes(std::string_view name, TimeDelta sample, TimeDelta minimum,
                                         TimeDelta maximum, uint32_t buckets);

// The sample that is nearest to `value`.
constexpr int32_t SaturatedSample(int64_t value) {
  return static_cast<int32_t>(value < INT32_MIN   ? INT32_MIN
                              : value > INT32_MAX ? INT32_MAX
                                                  : value);
}

// What the functions above hand to the recorder. Boolean and sparse histograms have no limits.
struct NamedSample {
  enum class Kind { kExponential, kLinear, kBoolean, kSparse };

  std::string_view name;
  Kind kind;
  int32_t sample;
  int32_t minimum = 0;
  int32_t maximum = 0;
  size_t buckets = 0;
};

// From now on `recorder`, or nobody if it is null, gets the samples, on the threads that record
// them. Returns the one before.
using HistogramRecorder = void (*)(const NamedSample&);
HistogramRecorder SetHistogramRecorder(HistogramRecorder recorder);

}  // namespace base

#endif  // BASE_CORE_HISTOGRAM_FUNCTIONS_H_
