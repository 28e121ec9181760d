/*
 * Checks and checksums bucket boundaries, and pools equal sets under their checksum, with a full
 * comparison to tell apart sets whose checksums collide.
 */
#include "base/metrics/samples/bucket_ranges.h"

#include <zlib.h>

#include <algorithm>
#include <functional>
#include <utility>

namespace base {

uint32_t Crc32(uint32_t sum, std::span<const uint8_t> bytes) {
  if (bytes.empty()) return sum;
  // zlib inverts the checksum on entry and exit, so inverting its input and output cancels that.
  return ~static_cast<uint32_t>(crc32_z(~sum, bytes.data(), bytes.size()));
}

BucketRanges::BucketRanges(std::vector<int32_t> values) {
  if (values.empty() || values[0] < 0 ||
      std::adjacent_find(values.begin(), values.end(), std::greater_equal()) != values.end()) {
    return;
  }
  ranges_ = std::move(values);
  ResetChecksum();
}

uint32_t BucketRanges::CalculateChecksum() const {
  // Starting from the number of boundaries makes it part of the checksum.
  return Crc32(static_cast<uint32_t>(size()),
               {reinterpret_cast<const uint8_t*>(ranges_.data()), values().size_bytes()});
}

const BucketRanges* RangesManager::GetOrRegisterCanonicalRanges(
    std::unique_ptr<BucketRanges>& ranges) {
  const uint32_t checksum = ranges->checksum();
  for (auto [known, end] = by_checksum_.equal_range(checksum); known != end; ++known)
    if (known->second->Equals(*ranges)) return known->second.get();
  // Ownership moves only here. If a match was found above, the caller's pointer still owns its
  // object.
  return by_checksum_.emplace(checksum, std::move(ranges))->second.get();
}

std::vector<const BucketRanges*> RangesManager::GetBucketRanges() const {
  std::vector<const BucketRanges*> all;
  for (const auto& [checksum, ranges] : by_checksum_) all.push_back(ranges.get());
  return all;
}

}  // namespace base
