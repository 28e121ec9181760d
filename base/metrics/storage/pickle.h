#ifndef BASE_METRICS_STORAGE_PICKLE_H_
#define BASE_METRICS_STORAGE_PICKLE_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <string_view>
#include <vector>

namespace base {

// A sequence of values in binary form. It begins with the length of the payload, in 32 bits. Each
// value is little-endian and padded with zeros to a multiple of four bytes. The types of the values
// aren't stored, so the reader must know them.
class Pickle {
 public:
  Pickle();

  void WriteInt(int32_t value) { Append(&value, sizeof(value)); }
  void WriteInt64(int64_t value) { Append(&value, sizeof(value)); }
  void WriteBool(bool value) { WriteInt(value); }
  // Writes the length, which must be below 2^31, and then the bytes.
  void WriteData(std::string_view data);

  // The header and the payload. Valid until the next write.
  std::span<const uint8_t> bytes() const { return {buffer_.data(), kHeaderSize + payload_size_}; }
  size_t payload_capacity() const { return buffer_.size() - kHeaderSize; }

 private:
  static constexpr size_t kHeaderSize = sizeof(uint32_t);

  void Append(const void* data, size_t size);

  std::vector<uint8_t> buffer_;
  size_t payload_size_ = 0;
};

// Reads a pickle, which may come from an untrusted process. After a read has failed, all further
// reads fail, too.
class PickleIterator {
 public:
  // `pickle` must outlive the iterator. If the length in its header doesn't fit its size, the
  // pickle is treated as empty.
  explicit PickleIterator(std::span<const uint8_t> pickle);

  [[nodiscard]] bool ReadInt(int32_t* value) { return ReadFixed(value, sizeof(*value)); }
  [[nodiscard]] bool ReadInt64(int64_t* value) { return ReadFixed(value, sizeof(*value)); }
  [[nodiscard]] bool ReadBool(bool* value);
  // `data` points into the pickle.
  [[nodiscard]] bool ReadData(std::string_view* data);

 private:
  // Returns the next `size` bytes and skips their padding. Returns null if there are fewer bytes.
  const uint8_t* Take(size_t size);
  bool ReadFixed(void* value, size_t size);

  std::span<const uint8_t> rest_;
};

}  // namespace base

#endif  // BASE_METRICS_STORAGE_PICKLE_H_
