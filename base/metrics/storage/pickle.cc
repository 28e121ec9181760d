/*
 * Writes values into a growing buffer and reads them back. Writes go through `Append`, which pads
 * the value, enlarges the buffer if necessary and updates the length at the front, so the bytes
 * form a complete pickle after each write. Reads go through `Take`, which compares the size with
 * what is left and moves `rest_` forward.
 */
#include "base/metrics/storage/pickle.h"

#include <string.h>

#include <algorithm>

#include "base/core/check.h"

namespace base {
namespace {

constexpr size_t kValueAlignment = 4;
constexpr size_t kCapacityUnit = 64;
constexpr size_t kPageSize = 4096;

constexpr size_t RoundUp(size_t size, size_t unit) { return (size + unit - 1) / unit * unit; }

size_t GrownCapacity(size_t capacity, size_t needed) {
  size_t doubled = 2 * capacity;
  // Makes a large payload end a little before the end of a page. So the buffer, which also contains
  // the header, doesn't need a further page.
  if (doubled > kPageSize) doubled = RoundUp(doubled, kPageSize) - kCapacityUnit;
  // `needed` wins if one value is larger than the doubled capacity: with 64, a need of 300 gives
  // 320.
  return RoundUp(std::max(doubled, needed), kCapacityUnit);
}

}  // namespace

Pickle::Pickle() : buffer_(kHeaderSize + kCapacityUnit) {}

void Pickle::WriteData(std::string_view data) {
  CHECK(data.size() <= INT32_MAX);
  WriteInt(static_cast<int32_t>(data.size()));
  if (!data.empty()) Append(data.data(), data.size());
}

void Pickle::Append(const void* data, size_t size) {
  const size_t needed = payload_size_ + RoundUp(size, kValueAlignment);
  CHECK(needed <= UINT32_MAX);
  if (needed > payload_capacity())
    buffer_.resize(kHeaderSize + GrownCapacity(payload_capacity(), needed));
  // The padding needs no write, because the vector fills new bytes with zeros.
  memcpy(&buffer_[kHeaderSize + payload_size_], data, size);
  payload_size_ = needed;
  const auto header = static_cast<uint32_t>(needed);
  memcpy(buffer_.data(), &header, sizeof(header));
}

PickleIterator::PickleIterator(std::span<const uint8_t> pickle) {
  uint32_t payload_size;
  if (pickle.size() < sizeof(payload_size)) return;
  memcpy(&payload_size, pickle.data(), sizeof(payload_size));
  if (payload_size > pickle.size() - sizeof(payload_size)) return;
  // What precedes the payload must be a multiple of four: with a payload of 8, 12 bytes are
  // accepted, but 13 aren't.
  if ((pickle.size() - payload_size) % kValueAlignment == 0) rest_ = pickle.last(payload_size);
}

bool PickleIterator::ReadBool(bool* value) {
  const uint8_t* const byte = Take(1);
  if (byte) *value = *byte != 0;
  return byte != nullptr;
}

bool PickleIterator::ReadData(std::string_view* data) {
  int32_t length;
  if (!ReadInt(&length)) return false;
  // A negative length becomes a number that is larger than any pickle.
  const auto size = static_cast<size_t>(length);
  const uint8_t* const start = Take(size);
  if (start) *data = {reinterpret_cast<const char*>(start), size};
  return start != nullptr;
}

const uint8_t* PickleIterator::Take(size_t size) {
  // This check must come before `RoundUp`, which would overflow for a length of -1.
  if (size > rest_.size()) {
    rest_ = {};
    return nullptr;
  }
  const uint8_t* const start = rest_.data();
  rest_ = rest_.subspan(std::min(RoundUp(size, kValueAlignment), rest_.size()));
  return start;
}

bool PickleIterator::ReadFixed(void* value, size_t size) {
  const uint8_t* const start = Take(size);
  if (start) memcpy(value, start, size);
  return start != nullptr;
}

}  // namespace base
