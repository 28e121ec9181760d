#ifndef BASE_METRICS_STORAGE_PICKLE_H_
#define BASE_METRICS_STORAGE_PICKLE_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <string_view>
#include <vector>

namespace base {

// A few plain values in a row: the payload's length as 32 bits, then each value, little-endian and
// padded with zeroes to a multiple of four bytes. Nothing says what the values are; the reader
// must know.
class Pickle {
 public:
  Pickle();

  void WriteInt(int32_t value) { Append(&value, sizeof(value)); }
  void WriteInt64(int64_t value) { Append(&value, sizeof(value)); }
  void WriteBool(bool value) { WriteInt(value); }
  // The length, which must be below 2^31, and then the bytes.
  void WriteData(std::string_view data);

  // Header and payload. Valid until the next write.
  std::span<const uint8_t> bytes() const { return {buffer_.data(), kHeaderSize + payload_size_}; }
  size_t payload_capacity() const { return buffer_.size() - kHeaderSize; }

 private:
  static constexpr size_t kHeaderSize = sizeof(uint32_t);

  void Append(const void* data, size_t size);

  std::vector<uint8_t> buffer_;
  size_t payload_size_ = 0;
};

// Reads a pickle, which may be hostile. After one read has failed, all do.
class PickleIterator {
 public:
  // `pickle` must outlive the iterator. If its header doesn't fit its size, it counts as empty.
  explicit PickleIterator(std::span<const uint8_t> pickle);

  [[nodiscard]] bool ReadInt(int32_t* value) { return ReadFixed(value, sizeof(*value)); }
  [[nodiscard]] bool ReadInt64(int64_t* value) { return ReadFixed(value, sizeof(*value)); }
  [[nodiscard]] bool ReadBool(bool* value);
  // `data` points into the pickle.
  [[nodiscard]] bool ReadData(std::string_view* data);

 private:
  // The next `size` bytes, or null. Moves on behind their padding.
  const uint8_t* Take(size_t size);
  bool ReadFixed(void* value, size_t size);

  std::span<const uint8_t> rest_;
};

}  // namespace base

#endif  // BASE_METRICS_STORAGE_PICKLE_H_
