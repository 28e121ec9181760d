/*
 * Assembles zip archives as strings in memory. For each entry, a local header and the compressed
 * content go to one string and the matching directory record to another; both are then joined and
 * closed by an end record. Offsets are the lengths of the string so far, so they count from the
 * start of the archive even if a test puts a header before it. Names are written unchecked, which
 * allows hostile ones.
 */
#include "zip/testing/archive_builder.h"

#define ZLIB_CONST
#include <zlib.h>

#include "base/core/check.h"

namespace zip::testing {
namespace {

const Bytef* BytesOf(const std::string& text) {
  return reinterpret_cast<const Bytef*>(text.data());
}
std::string U16(uint64_t value) { return LittleEndian(value, 2); }
std::string U32(uint64_t value) { return LittleEndian(value, 4); }

}  // namespace

// Higher bytes are dropped silently: 0x12345 with a size of 2 gives 0x45, 0x23.
std::string LittleEndian(uint64_t value, int size) {
  std::string bytes;
  for (; size > 0; --size, value >>= 8) bytes += static_cast<char>(value);
  return bytes;
}

std::string Deflate(const std::string& content, int level, int strategy, int window_bits) {
  z_stream stream = {.next_in = BytesOf(content), .avail_in = static_cast<uInt>(content.size())};
  CHECK(deflateInit2(&stream, level, Z_DEFLATED, window_bits, 8, strategy) == Z_OK);
  // A single call must write the whole stream. The 100 extra bytes leave room for headers when the
  // content is empty or tiny.
  std::string packed(content.size() * 2 + 100, '\0');
  stream.next_out = reinterpret_cast<Bytef*>(packed.data());
  stream.avail_out = packed.size();
  CHECK(deflate(&stream, Z_FINISH) == Z_STREAM_END);
  packed.resize(stream.total_out);
  deflateEnd(&stream);
  return packed;
}

std::string BuildArchive(const std::vector<TestEntry>& entries) {
  constexpr int kVersion = 20, kMadeOnUnix = 0x300;
  std::string body, directory;
  for (const TestEntry& entry : entries) {
    const std::string packed = Deflate(entry.content);
    const uint32_t checksum = crc32(0, BytesOf(entry.content), entry.content.size());
    // The fields that both headers share, in the same order. A stated size or checksum therefore
    // replaces the true one in both places.
    const std::string common = U16(kVersion) + U16(0) + U16(Z_DEFLATED) + U32(0) +
                               U32(entry.stated_checksum.value_or(checksum)) + U32(packed.size()) +
                               U32(entry.stated_size.value_or(entry.content.size())) +
                               U16(entry.name.size()) + U16(entry.extra_field.size());
    // This must precede the change of `body`, whose size is still the offset of this entry's local
    // header. The mode is in the upper 16 bits of the attributes, where Unix packers put it.
    directory += "PK\1\2" + U16(kMadeOnUnix | kVersion) + common + U16(0) + U32(0) +
                 U32(entry.mode << 16) + U32(body.size()) + entry.name + entry.extra_field;
    body += "PK\3\4" + common + entry.name + entry.extra_field + packed;
  }
  // The last field is the length of the comment, which a test overwrites to add one.
  return body + directory + "PK\5\6" + U32(0) + U16(entries.size()) + U16(entries.size()) +
         U32(directory.size()) + U32(body.size()) + U16(0);
}

}  // namespace zip::testing
