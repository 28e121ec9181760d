#ifndef COMPONENTS_PUFF_BITS_H_
#define COMPONENTS_PUFF_BITS_H_

#include <stdint.h>
#include <string.h>

#include <algorithm>
#include <bit>
#include <span>
#include <vector>

// Classes that read and write single bits in the order that deflate streams use: the lowest bit of
// each byte comes first.
namespace puff {

static_assert(std::endian::native == std::endian::little);

using Bytes = std::vector<uint8_t>;
using ByteSpan = std::span<const uint8_t>;

// Reads bits from the front of a byte range. Reading beyond its end returns zeros, and makes
// `overran` return true. At most 32 bits can be read at once.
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
  // Returns the remaining bits of the current byte, so that the reader stands at the start of a
  // byte.
  uint32_t ReadPadding() { return Read(-position_ % 8); }
  // Returns the next `count` bytes, or an empty span if fewer are left. The reader must stand at
  // the start of a byte.
  ByteSpan ReadBytes(size_t count) {
    const size_t first = position_ / 8;
    position_ += count * 8;
    return overran() ? ByteSpan() : bytes_.subspan(first, count);
  }

  // The number of bits from the start of the range to the next bit.
  uint64_t position() const { return position_; }
  bool overran() const { return position_ > bytes_.size() * 8; }

 private:
  ByteSpan bytes_;
  uint64_t position_ = 0;
};

// Appends bits to a vector. The vector gets each byte when all its bits are written, so a stream
// has to end with `WritePadding`.
class BitWriter {
 public:
  explicit BitWriter(Bytes* output) : output_(*output) {}

  // Writes the lowest `count` bits of `bits`, at most 32. The other bits must be 0.
  void Write(uint32_t bits, int count) {
    pending_ |= uint64_t{bits} << pending_count_;
    for (pending_count_ += count; pending_count_ >= 8; pending_count_ -= 8, pending_ >>= 8)
      output_.push_back(static_cast<uint8_t>(pending_));
  }
  // Writes `bits` to the rest of the current byte. Returns false if `bits` is a number that needs
  // more bits than the byte has left.
  bool WritePadding(uint32_t bits) {
    const int count = (8 - pending_count_) % 8;
    if (bits >> count != 0) return false;
    Write(bits, count);
    return true;
  }
  // Appends whole bytes. The writer must stand at the start of a byte.
  void WriteBytes(ByteSpan bytes) { output_.insert(output_.end(), bytes.begin(), bytes.end()); }
  // Copies the bits that lie between the positions of the two readers. Both must read the same byte
  // range.
  void WriteBetween(BitReader from, const BitReader& to) {
    while (from.position() < to.position()) {
      const int count = static_cast<int>(std::min<uint64_t>(to.position() - from.position(), 32));
      Write(from.Read(count), count);
    }
  }

  // The size of the vector, including the bytes that it had before this writer was made.
  size_t size() const { return output_.size(); }

 private:
  Bytes& output_;
  uint64_t pending_ = 0;
  int pending_count_ = 0;
};

}  // namespace puff

#endif  // COMPONENTS_PUFF_BITS_H_
