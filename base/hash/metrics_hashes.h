#ifndef BASE_HASH_METRICS_HASHES_H_
#define BASE_HASH_METRICS_HASHES_H_

#include <stdint.h>

#include <string_view>

// The numbers by which metrics, trials and features are known. They are made of exactly the name's
// bytes and never change: files hold them.
namespace base {

// The first eight bytes of the name's MD5, as a big-endian number.
uint64_t HashMetricName(std::string_view name);

// The first four of them, from the name or from its long hash.
uint32_t HashMetricNameAs32Bits(std::string_view name);
constexpr uint32_t MetricHashAs32Bits(uint64_t hash) { return static_cast<uint32_t>(hash >> 32); }

// The first four bytes of the SHA-1 of a trial's or a feature's name, as a little-endian number.
uint32_t HashFieldTrialName(std::string_view name);

}  // namespace base

#endif  // BASE_HASH_METRICS_HASHES_H_
