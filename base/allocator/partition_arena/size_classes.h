#ifndef BASE_ALLOCATOR_PARTITION_ARENA_SIZE_CLASSES_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_SIZE_CLASSES_H_

#include <stddef.h>
#include <stdint.h>

#include <array>
#include <bit>

#include "base/allocator/partition_arena/layout.h"

// Determines which bucket serves a request. All slots of a bucket have the same size. Up to 256
// bytes, the slot sizes grow in steps of 16. Above that, there are eight sizes from each power of
// two to the next. But requests only use every second size: 320, 384, 448, 512, 640, 768 and so on.
namespace partition_arena {

constexpr size_t kBucketCount = 111;
// The index of the sentinel bucket. It has no slots, and stands for all requests above
// `kMaxBucketedSize`. Each of these requests gets a direct map, which is a range of memory of its
// own.
constexpr size_t kSentinelBucketIndex = kBucketCount;

constexpr size_t SlotSizeOfBucket(size_t index) {
  return index < 16 ? 16 * (index + 1) : (8 + index % 8 + 1) << (index / 8 + 3);
}
static_assert(SlotSizeOfBucket(16) == 288 && SlotSizeOfBucket(110) == kMaxBucketedSize);

constexpr size_t ComputeBucketIndex(size_t raw_size) {
  if (raw_size > kMaxBucketedSize) return kSentinelBucketIndex;
  const size_t last_byte = raw_size - 1;
  if (raw_size <= 256) return last_byte / 16;
  const size_t order = std::bit_width(last_byte);
  const size_t index = 8 * (order - 7) + (last_byte >> (order - 4)) % 8;
  return index == kBucketCount - 1 ? index : index | 1;
}

// The result of `ComputeBucketIndex` for each size up to 1 KiB, in steps of 16. Small sizes vary so
// much that the processor would mispredict the branches of that function.
inline constexpr auto kSmallBucketIndices = [] {
  std::array<uint8_t, 64> indices = {};
  for (size_t i = 0; i < indices.size(); ++i)
    indices[i] = static_cast<uint8_t>(ComputeBucketIndex(16 * (i + 1)));
  return indices;
}();

// Returns the index of the bucket that serves requests of `raw_size`, which must be at least 1.
constexpr size_t BucketIndexFor(size_t raw_size) {
  const size_t step = (raw_size - 1) / 16;
  if (step < kSmallBucketIndices.size()) [[likely]]
    return kSmallBucketIndices[step];
  return ComputeBucketIndex(raw_size);
}

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_SIZE_CLASSES_H_
