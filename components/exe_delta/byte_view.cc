#include "components/exe_delta/byte_view.h"

#include <algorithm>

namespace exe_delta {

BufferCursor::BufferCursor(ByteView view, size_t start) : rest_(view) {
  rest_.DropFront(std::min(start, view.size()));
}

bool BufferCursor::Skip(size_t size) {
  const bool enough = size <= rest_.size();
  rest_.DropFront(enough ? size : rest_.size());
  return enough;
}

bool BufferCursor::ReadRegion(size_t size, ByteView& out) {
  if (size > rest_.size()) return false;
  out = rest_.SubView(0, size);
  rest_.DropFront(size);
  return true;
}

bool BufferCursor::PeekBytes(ByteView bytes) const {
  return bytes.size() <= rest_.size() && std::equal(bytes.begin(), bytes.end(), rest_.begin());
}

bool BufferCursor::TakeBytes(ByteView bytes) {
  if (!PeekBytes(bytes)) return false;
  rest_.DropFront(bytes.size());
  return true;
}

size_t BufferCursor::Leb128Size() const {
  const size_t limit = std::min<size_t>(rest_.size(), 5);
  for (size_t i = 0; i < limit; ++i) {
    if (!(rest_[i] & 0x80)) return i + 1;
  }
  return 0;
}

bool BufferCursor::ReadLongUleb128(uint32_t& out) {
  const size_t size = Leb128Size();
  if (size == 0) return false;
  out = 0;
  for (size_t i = 0; i < size; ++i) out |= uint32_t{rest_[i] & 0x7Fu} << (7 * i);
  rest_.DropFront(size);
  return true;
}

bool BufferCursor::ReadSleb128(int32_t& out) {
  const size_t size = Leb128Size();
  uint32_t value;
  if (!ReadUleb128(value)) return false;
  const size_t unused_bits = size < 5 ? 32 - 7 * size : 0;
  out = static_cast<int32_t>(value << unused_bits) >> unused_bits;
  return true;
}

bool BufferCursor::SkipLeb128() {
  const size_t size = Leb128Size();
  rest_.DropFront(size);
  return size != 0;
}

bool BufferCursor::AlignTo(ByteView image, size_t alignment) {
  const size_t misaligned = static_cast<size_t>(rest_.data() - image.data()) % alignment;
  const size_t padding = misaligned ? alignment - misaligned : 0;
  if (padding > rest_.size()) return false;
  rest_.DropFront(padding);
  return true;
}

}  // namespace exe_delta
