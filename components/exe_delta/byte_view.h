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

// Images and patches are read in place: through views, which own nothing, and through a cursor
// that consumes a view from its front. All values are little-endian.
namespace exe_delta {

static_assert(std::endian::native == std::endian::little);

// A range of bytes inside some view.
struct ByteRegion {
  size_t offset = 0;
  size_t size = 0;

  size_t end() const { return offset + size; }
  friend bool operator==(const ByteRegion&, const ByteRegion&) = default;
};

// Some bytes that belong to somebody else. Whoever asks for bytes outside of a view ends the
// process, so callers compare with `Holds` first whatever comes out of a file.
template <typename Byte>
class BasicByteView {
 public:
  constexpr BasicByteView() = default;
  constexpr BasicByteView(Byte* data, size_t size) : data_(data), size_(size) {
    CHECK(std::is_constant_evaluated() || !partition_arena::IsOutsideAllocation(data, size));
  }

  // From vectors, arrays, spans, and from a mutable view to a read-only one.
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

  // Whether `size` bytes lie inside the view from `offset` on. Cannot overflow.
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

  // The type is always given, so that it is the field's and not that of an expression.
  template <typename T>
  void Write(size_t offset, std::type_identity_t<T> value) const {
    static_assert(std::is_arithmetic_v<T>);
    CHECK(data() && Holds(offset, sizeof(T)));
    memcpy(data() + offset, &value, sizeof(T));
  }

 private:
  // Bytes whose bounds needn't be asked of the heap.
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

// Reads a view from front to back. A read that fails leaves the cursor where it was.
class BufferCursor {
 public:
  BufferCursor() = default;
  // Starts at the end of `view` when `start` lies beyond it.
  explicit BufferCursor(ByteView view, size_t start = 0);

  ByteView remaining() const { return rest_; }
  size_t size() const { return rest_.size(); }
  bool empty() const { return rest_.empty(); }

  // Consumes `size` bytes, or all that remain, and then answers false.
  bool Skip(size_t size);

  template <typename T>
  [[nodiscard]] bool ReadValue(T& out) {
    if (rest_.size() < sizeof(T)) return false;
    out = rest_.Read<T>(0);
    rest_.DropFront(sizeof(T));
    return true;
  }
  [[nodiscard]] bool ReadRegion(size_t size, ByteView& out);

  // Whether the next bytes are these; `TakeBytes` consumes them then.
  bool PeekBytes(ByteView bytes) const;
  [[nodiscard]] bool TakeBytes(ByteView bytes);

  // LEB128 numbers of at most 5 bytes. Bits beyond the 32nd are dropped. A signed number of
  // fewer than 5 bytes is extended from its highest bit.
  [[nodiscard]] bool ReadUleb128(uint32_t& out) {
    // Most numbers in a patch are small.
    if (rest_.empty() || rest_[0] >= 0x80) return ReadLongUleb128(out);
    out = rest_[0];
    rest_.DropFront(1);
    return true;
  }
  [[nodiscard]] bool ReadSleb128(int32_t& out);
  [[nodiscard]] bool SkipLeb128();

  // Moves on to the next multiple of `alignment` from the start of `image`, of which the cursor
  // reads a part. Fails when that lies beyond the cursor's end.
  [[nodiscard]] bool AlignTo(ByteView image, size_t alignment);

 private:
  // The bytes that the number at the front takes, 0 if it doesn't end.
  size_t Leb128Size() const;
  bool ReadLongUleb128(uint32_t& out);

  ByteView rest_;
};

}  // namespace exe_delta

#endif  // COMPONENTS_EXE_DELTA_BYTE_VIEW_H_
