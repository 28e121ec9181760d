#ifndef BASE_METRICS_SAMPLES_BUCKET_RANGES_H_
#define BASE_METRICS_SAMPLES_BUCKET_RANGES_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "base/core/check.h"

namespace base {

// Continues the CRC-32 `sum`, without the usual inversions before and after.
uint32_t Crc32(uint32_t sum, std::span<const uint8_t> bytes);

// The boundaries of a histogram's buckets: bucket i has the samples from boundary i to below
// boundary i + 1. Those of a histogram begin with 0 and end with 2^31 - 1, so that its first and
// last bucket take what lies outside its limits.
class BucketRanges {
 public:
  // This many zeroes, to be set one by one before `ResetChecksum`.
  explicit BucketRanges(size_t size) : ranges_(size) {}
  // Empty unless the values aren't negative and strictly increase.
  explicit BucketRanges(std::vector<int32_t> values);

  // The number of boundaries.
  size_t size() const { return ranges_.size(); }
  size_t bucket_count() const { return ranges_.size() - 1; }
  std::span<const int32_t> values() const { return ranges_; }
  int32_t range(size_t i) const {
    CHECK(i < size());
    return ranges_[i];
  }
  void set_range(size_t i, int32_t value) {
    CHECK(i < size());
    ranges_[i] = value;
  }

  uint32_t checksum() const { return checksum_; }
  void ResetChecksum() { checksum_ = CalculateChecksum(); }
  bool HasValidChecksum() const { return checksum_ == CalculateChecksum(); }

  bool Equals(const BucketRanges& other) const {
    return checksum_ == other.checksum_ && ranges_ == other.ranges_;
  }

  // The record that holds a persistent copy, or 0. From any thread.
  uint32_t persistent_reference() const { return persistent_reference_; }
  void set_persistent_reference(uint32_t ref) const { persistent_reference_ = ref; }

 private:
  uint32_t CalculateChecksum() const;

  std::vector<int32_t> ranges_;
  uint32_t checksum_ = 0;
  mutable std::atomic<uint32_t> persistent_reference_ = 0;
};

// Keeps one of each set of boundaries, for all histograms that have it. Not thread-safe.
class RangesManager {
 public:
  // Takes `ranges` over unless it has equal ones, and returns those that it has now.
  const BucketRanges* GetOrRegisterCanonicalRanges(std::unique_ptr<BucketRanges>& ranges);
  std::vector<const BucketRanges*> GetBucketRanges() const;
  // Deletes them all.
  void ReleaseBucketRanges() { by_checksum_.clear(); }

 private:
  std::unordered_multimap<uint32_t, std::unique_ptr<BucketRanges>> by_checksum_;
};

}  // namespace base

#endif  // BASE_METRICS_SAMPLES_BUCKET_RANGES_H_
