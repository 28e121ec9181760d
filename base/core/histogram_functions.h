#ifndef BASE_CORE_HISTOGRAM_FUNCTIONS_H_
#define BASE_CORE_HISTOGRAM_FUNCTIONS_H_

#include <stdint.h>

#include <string_view>

#include "base/core/check.h"
#include "base/core/time_delta.h"

// One call records one sample of a metric: each names the histogram, fixes its kind and
// limits, and adds the sample. May be called from any thread at any time and never fails
// visibly. Samples are discarded until histograms exist.
namespace base {

// These names must not be null.
inline void UmaHistogramBoolean(const char* name, bool sample) { CHECK(name); }
inline void UmaHistogramExactLinear(const char* name, int32_t sample, int32_t exclusive_max) {
  CHECK(name);
}
inline void UmaHistogramSparse(const char* name, int32_t sample) { CHECK(name); }

inline void UmaHistogramPercentage(std::string_view name, int32_t percent) {}
inline void UmaHistogramCounts100(std::string_view name, int32_t sample) {}
inline void UmaHistogramCounts10M(std::string_view name, int32_t sample) {}
inline void UmaHistogramCustomCounts(std::string_view name, int32_t sample, int32_t minimum,
                                     int32_t maximum, uint32_t buckets) {}

// Up to 10 seconds, 3 minutes and 1 hour, in milliseconds.
inline void UmaHistogramTimes(std::string_view name, TimeDelta sample) {}
inline void UmaHistogramMediumTimes(std::string_view name, TimeDelta sample) {}
inline void UmaHistogramLongTimes(std::string_view name, TimeDelta sample) {}

inline void UmaHistogramCustomTimes(std::string_view name, TimeDelta sample, TimeDelta minimum,
                                    TimeDelta maximum, uint32_t buckets) {}
inline void UmaHistogramCustomMicrosecondsTimes(std::string_view name, TimeDelta sample,
                                                TimeDelta minimum, TimeDelta maximum,
                                                uint32_t buckets) {}

}  // namespace base

#endif  // BASE_CORE_HISTOGRAM_FUNCTIONS_H_
