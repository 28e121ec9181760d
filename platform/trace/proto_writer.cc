/*
 * Appends protobuf fields to one byte string, each as a key followed by its value. A nested
 * message is written in place, and `EndMessage` inserts its length afterwards, so each
 * `BeginMessage` needs its `EndMessage` before `bytes` is called.
 */
#include "platform/trace/proto_writer.h"

#include <bit>

#include "base/core/check.h"

namespace platform {
namespace {

enum WireType { kVarint = 0, kFixed64 = 1, kLengthDelimited = 2 };

std::string Varint(uint64_t value) {
  std::string bytes;
  // Writes 7 bits at a time, lowest first, and 0x80 marks that more follow: 300 becomes AC 02.
  for (; value >= 0x80; value >>= 7) bytes.push_back(static_cast<char>(value | 0x80));
  bytes.push_back(static_cast<char>(value));
  return bytes;
}

std::string Key(uint32_t field, WireType type) { return Varint(uint64_t{field} << 3 | type); }

}  // namespace

void ProtoWriter::AppendVarint(uint32_t field, uint64_t value) {
  bytes_.append(Key(field, kVarint)).append(Varint(value));
}

void ProtoWriter::AppendDouble(uint32_t field, double value) {
  bytes_.append(Key(field, kFixed64));
  const auto bits = std::bit_cast<uint64_t>(value);
  // Fixed64 values are little-endian on every platform.
  for (int shift = 0; shift < 64; shift += 8) bytes_.push_back(static_cast<char>(bits >> shift));
}

void ProtoWriter::AppendString(uint32_t field, std::string_view value) {
  bytes_.append(Key(field, kLengthDelimited)).append(Varint(value.size())).append(value);
}

void ProtoWriter::BeginMessage(uint32_t field) {
  bytes_.append(Key(field, kLengthDelimited));
  open_messages_.push_back(bytes_.size());
}

void ProtoWriter::EndMessage() {
  CHECK(!open_messages_.empty());
  const size_t start = open_messages_.back();
  open_messages_.pop_back();
  // The insertion moves only bytes from `start` on. Outer messages begin earlier, so their saved
  // positions stay valid.
  bytes_.insert(start, Varint(bytes_.size() - start));
}

std::string_view ProtoWriter::bytes() const {
  CHECK(open_messages_.empty());
  return bytes_;
}

void ProtoWriter::Clear() {
  bytes_.clear();
  open_messages_.clear();
}

}  // namespace platform
