#ifndef BASE_HASH_METRICS_HASHES_H_
#define BASE_HASH_METRICS_HASHES_H_

#include <stdint.h>

#include <string_view>

// The numbers that stand for the names of metrics, field trials and features in files. So a name
// must always have the same number. Upper and lower case make a difference.
namespace base {

// Returns the first eight bytes of the MD5 of `name`, as a big-endian number.
uint64_t HashMetricName(std::string_view name);

// Return the upper 32 bits of `HashMetricName(name)`. `MetricHashAs32Bits` takes the result of
// `HashMetricName` instead of the name.
uint32_t HashMetricNameAs32Bits(std::string_view name);
constexpr uint32_t MetricHashAs32Bits(uint64_t hash) { return static_cast<uint32_t>(hash >> 32); }

// Returns the first four bytes of the SHA-1 of `name`, as a little-endian number. `name` belongs to
// a field trial or a feature.
uint32_t HashFieldTrialName(std::string_view name);

}  // namespace base

#endif  // BASE_HASH_METRICS_HASHES_H_
