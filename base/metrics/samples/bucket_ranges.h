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

// Continues the CRC-32 checksum `sum` with `bytes`. Unlike the usual CRC-32, doesn't invert the
// checksum at the beginning and at the end.
uint32_t Crc32(uint32_t sum, std::span<const uint8_t> bytes);

// The boundaries between a histogram's buckets. Bucket i counts the samples from boundary i to just
// below boundary i + 1. The first boundary of a histogram is 0 and the last one is 2^31 - 1, so
// that its first and last buckets count everything that is outside of its limits.
class BucketRanges {
 public:
  // Makes `size` boundaries that are all 0. The caller must set each of them, and then call
  // `ResetChecksum`.
  explicit BucketRanges(size_t size) : ranges_(size) {}
  // The object has no boundaries if a value is negative, or not greater than the value before it.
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

  // The record in persistent memory that contains a copy of these boundaries, or 0 if there is
  // none. Thread-safe.
  uint32_t persistent_reference() const { return persistent_reference_; }
  void set_persistent_reference(uint32_t ref) const { persistent_reference_ = ref; }

 private:
  uint32_t CalculateChecksum() const;

  std::vector<int32_t> ranges_;
  uint32_t checksum_ = 0;
  mutable std::atomic<uint32_t> persistent_reference_ = 0;
};

// Makes histograms with the same boundaries share one `BucketRanges` object. Not thread-safe.
class RangesManager {
 public:
  // Returns the object that has the same boundaries as `ranges`. If there is none yet, stores and
  // returns `ranges`.
  const BucketRanges* GetOrRegisterCanonicalRanges(std::unique_ptr<BucketRanges>& ranges);
  std::vector<const BucketRanges*> GetBucketRanges() const;
  // Deletes all objects.
  void ReleaseBucketRanges() { by_checksum_.clear(); }

 private:
  std::unordered_multimap<uint32_t, std::unique_ptr<BucketRanges>> by_checksum_;
};

}  // namespace base

#endif  // BASE_METRICS_SAMPLES_BUCKET_RANGES_H_
