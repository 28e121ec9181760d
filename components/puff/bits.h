#ifndef COMPONENTS_PUFF_BITS_H_
#define COMPONENTS_PUFF_BITS_H_

#include <stdint.h>
#include <string.h>

#include <algorithm>
#include <bit>
#include <span>
#include <vector>

// Bits in the order of deflate streams: the lowest of each byte first.
namespace puff {

static_assert(std::endian::native == std::endian::little);

using Bytes = std::vector<uint8_t>;
using ByteSpan = std::span<const uint8_t>;

// Reads zeroes beyond the end, and remembers that it did. At most 32 bits are read at once.
class BitReader {
 public:
  explicit BitReader(ByteSpan bytes) : bytes_(bytes) {}

  uint32_t Peek(int count) const {
    const size_t first = position_ / 8;
    uint64_t word = 0;
    if (first + sizeof(word) <= bytes_.size()) [[likely]] {
      memcpy(&word, &bytes_[first], sizeof(word));
    } else if (first < bytes_.size()) {
      memcpy(&word, &bytes_[first], bytes_.size() - first);
    }
    return static_cast<uint32_t>((word >> position_ % 8) & ((uint64_t{1} << count) - 1));
  }
  void Skip(int count) { position_ += count; }
  uint32_t Read(int count) {
    const uint32_t bits = Peek(count);
    Skip(count);
    return bits;
  }
  // The bits up to the start of the next byte.
  uint32_t ReadPadding() { return Read(-position_ % 8); }
  // From the start of a byte on. Empty if there aren't so many.
  ByteSpan ReadBytes(size_t count) {
    const size_t first = position_ / 8;
    position_ += count * 8;
    return overran() ? ByteSpan() : bytes_.subspan(first, count);
  }

  // In bits.
  uint64_t position() const { return position_; }
  bool overran() const { return position_ > bytes_.size() * 8; }

 private:
  ByteSpan bytes_;
  uint64_t position_ = 0;
};

// Appends to a vector, which has all that was written after each `WritePadding`.
class BitWriter {
 public:
  explicit BitWriter(Bytes* output) : output_(*output) {}

  // At most 32 bits; `bits` has no others set.
  void Write(uint32_t bits, int count) {
    pending_ |= uint64_t{bits} << pending_count_;
    for (pending_count_ += count; pending_count_ >= 8; pending_count_ -= 8, pending_ >>= 8)
      output_.push_back(static_cast<uint8_t>(pending_));
  }
  // Fills the last byte. False if there is no room in it for `bits`.
  bool WritePadding(uint32_t bits) {
    const int count = (8 - pending_count_) % 8;
    if (bits >> count != 0) return false;
    Write(bits, count);
    return true;
  }
  // From the start of a byte on.
  void WriteBytes(ByteSpan bytes) { output_.insert(output_.end(), bytes.begin(), bytes.end()); }
  // What lies between the positions of two readers of the same bytes.
  void WriteBetween(BitReader from, const BitReader& to) {
    while (from.position() < to.position()) {
      const int count = static_cast<int>(std::min<uint64_t>(to.position() - from.position(), 32));
      Write(from.Read(count), count);
    }
  }

  // Of the whole vector.
  size_t size() const { return output_.size(); }

 private:
  Bytes& output_;
  uint64_t pending_ = 0;
  int pending_count_ = 0;
};

}  // namespace puff

#endif  // COMPONENTS_PUFF_BITS_H_
