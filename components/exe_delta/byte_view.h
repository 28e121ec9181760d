#ifndef COMPONENTS_EXE_DELTA_BYTE_VIEW_H_
#define COMPONENTS_EXE_DELTA_BYTE_VIEW_H_

#include <stddef.h>
#include <stdint.h>
#include <string.h>

#include <bit>
#include <concepts>
#include <span>
#include <type_traits>

#include "base/allocator/partition_arena/pointer_checks.h"
#include "base/core/check.h"
#include "base/core/raw_ptr.h"

// Views of the bytes of an image or a patch, and a cursor that reads a view from front to back.
// They neither copy nor own the bytes. All numbers are little-endian.
namespace exe_delta {

static_assert(std::endian::native == std::endian::little);

// A range of bytes in a view.
struct ByteRegion {
  size_t offset = 0;
  size_t size = 0;

  size_t end() const { return offset + size; }
  friend bool operator==(const ByteRegion&, const ByteRegion&) = default;
};

// Bytes that the view doesn't own. Access to bytes outside of the view ends the process. So if an
// offset or a size comes from a file, check it with `Holds` first.
template <typename Byte>
class BasicByteView {
 public:
  constexpr BasicByteView() = default;
  constexpr BasicByteView(Byte* data, size_t size) : data_(data), size_(size) {
    CHECK(std::is_constant_evaluated() || !partition_arena::IsOutsideAllocation(data, size));
  }

  // Converts from vectors, arrays and spans, and from a mutable view to a read-only one.
  template <typename Bytes>
  requires std::convertible_to<Bytes, std::span<Byte>>
  constexpr BasicByteView(Bytes&& bytes) : BasicByteView(Trusted{bytes}) {}

  constexpr Byte* data() const { return data_; }
  constexpr size_t size() const { return size_; }
  constexpr bool empty() const { return size_ == 0; }
  constexpr Byte* begin() const { return data_; }
  constexpr Byte* end() const { return data() + size_; }

  constexpr Byte& operator[](size_t offset) const {
    CHECK(offset < size_);
    return data()[offset];
  }

  // Returns whether the view contains `size` bytes from `offset` on. The calculation can't
  // overflow.
  constexpr bool Holds(size_t offset, size_t size) const {
    return offset <= size_ && size <= size_ - offset;
  }

  constexpr BasicByteView SubView(size_t offset, size_t size) const {
    CHECK(Holds(offset, size));
    return BasicByteView(Trusted{{data() + offset, size}});
  }
  constexpr BasicByteView SubView(const ByteRegion& region) const {
    return SubView(region.offset, region.size);
  }
  constexpr void DropFront(size_t size) {
    CHECK(size <= size_);
    data_ += static_cast<ptrdiff_t>(size);
    size_ -= size;
  }

  template <typename T>
  T Read(size_t offset) const {
    static_assert(std::is_arithmetic_v<T>);
    CHECK(Holds(offset, sizeof(T)));
    T value;
    memcpy(&value, data() + offset, sizeof(T));
    return value;
  }

  // The caller must state the type `T`, because it decides how many bytes are written. It can't be
  // deduced from the type of `value`, which is often larger.
  template <typename T>
  void Write(size_t offset, std::type_identity_t<T> value) const {
    static_assert(std::is_arithmetic_v<T>);
    CHECK(data() && Holds(offset, sizeof(T)));
    memcpy(data() + offset, &value, sizeof(T));
  }

 private:
  // Bytes that come from a container or another view. They certainly lie in a single allocation, so
  // the constructor doesn't need to let the heap check that.
  struct Trusted {
    std::span<Byte> bytes;
  };
  constexpr explicit BasicByteView(Trusted trusted)
      : data_(trusted.bytes.data()), size_(trusted.bytes.size()) {}

  base::raw_ptr<Byte> data_;
  size_t size_ = 0;
};

using ByteView = BasicByteView<const uint8_t>;
using MutableByteView = BasicByteView<uint8_t>;

// Reads a view from front to back. If a function fails, the cursor doesn't move, except in `Skip`.
class BufferCursor {
 public:
  BufferCursor() = default;
  // Starts at the offset `start`, or at the end of `view` if it is shorter.
  explicit BufferCursor(ByteView view, size_t start = 0);

  ByteView remaining() const { return rest_; }
  size_t size() const { return rest_.size(); }
  bool empty() const { return rest_.empty(); }

  // Skips `size` bytes. If fewer are left, skips them all and returns false.
  bool Skip(size_t size);

  template <typename T>
  [[nodiscard]] bool ReadValue(T& out) {
    if (rest_.size() < sizeof(T)) return false;
    out = rest_.Read<T>(0);
    rest_.DropFront(sizeof(T));
    return true;
  }
  [[nodiscard]] bool ReadRegion(size_t size, ByteView& out);

  // Returns whether the next bytes are equal to `bytes`.
  bool PeekBytes(ByteView bytes) const;
  // Skips the next bytes if they are equal to `bytes`, and returns false otherwise.
  [[nodiscard]] bool TakeBytes(ByteView bytes);

  // Reads an unsigned number in the LEB128 format, which may have at most 5 bytes. Bits that don't
  // fit in 32 bits are dropped.
  [[nodiscard]] bool ReadUleb128(uint32_t& out) {
    // Most numbers in a patch have only one byte, so they are read without a function call.
    if (rest_.empty() || rest_[0] >= 0x80) return ReadLongUleb128(out);
    out = rest_[0];
    rest_.DropFront(1);
    return true;
  }
  // Reads a signed number in the LEB128 format, which may have at most 5 bytes.
  [[nodiscard]] bool ReadSleb128(int32_t& out);
  [[nodiscard]] bool SkipLeb128();

  // Skips bytes until the cursor's offset in `image` is a multiple of `alignment`. The cursor must
  // read a part of `image`. Returns false if too few bytes are left.
  [[nodiscard]] bool AlignTo(ByteView image, size_t alignment);

 private:
  // Returns the size of the next LEB128 number in bytes, or 0 if it is cut off or too long.
  size_t Leb128Size() const;
  bool ReadLongUleb128(uint32_t& out);

  ByteView rest_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_BYTE_VIEW_H_
