/*
 * Decodes gzip streams that are held in memory with a single call of zlib's `inflate`. The string
 * version takes the size from the stream's last four bytes, allocates that much and lets the
 * buffer version decode into exactly this room, so that a wrong size shows up as a lack of room or
 * as a smaller length.
 */
#include "zip/gzip.h"

#include <endian.h>
#include <string.h>

#define ZLIB_CONST
#include <zlib.h>

namespace zip {
namespace {

// Adding 16 makes zlib accept the gzip format alone, so a zlib stream gives -3.
constexpr int kGzipWindowBits = 16 + MAX_WBITS;
constexpr size_t kMaxStringSize = 64 << 20;

}  // namespace

int InflateGzipBuffer(std::span<uint8_t> destination, size_t* length,
                      std::span<const uint8_t> source) {
  // zlib counts both buffers in 32 bits, so the casts below would cut off larger sizes.
  if (source.size() > UINT32_MAX || destination.size() > UINT32_MAX) return Z_BUF_ERROR;
  z_stream stream = {.next_in = source.data(),
                     .avail_in = static_cast<uInt>(source.size()),
                     .next_out = destination.data(),
                     .avail_out = static_cast<uInt>(destination.size())};
  if (const int status = inflateInit2(&stream, kGzipWindowBits); status != Z_OK) return status;
  const int status = inflate(&stream, Z_FINISH);
  const int end_status = inflateEnd(&stream);
  if (status == Z_STREAM_END) {
    *length = stream.total_out;
    return end_status;
  }
  // zlib returns Z_BUF_ERROR for a lack of input as well as a lack of room. Only in the first case
  // has all input been used.
  const bool is_truncated = status == Z_BUF_ERROR && stream.avail_in == 0;
  return status == Z_NEED_DICT || is_truncated ? Z_DATA_ERROR : status;
}

uint32_t ReadGzipTrailerSize(std::span<const uint8_t> stream) {
  uint32_t size = 0;
  if (stream.size() >= sizeof(size)) memcpy(&size, stream.last(sizeof(size)).data(), sizeof(size));
  return le32toh(size);
}

bool GunzipToString(std::span<const uint8_t> stream, std::string* output) {
  size_t size = ReadGzipTrailerSize(stream);
  // This must come before `resize`, which would allocate whatever the stream states.
  if (size > kMaxStringSize) return false;
  output->resize(size);
  // `size` goes in as the room and comes back as the decoded length.
  return InflateGzipBuffer({reinterpret_cast<uint8_t*>(output->data()), size}, &size, stream) ==
             Z_OK &&
         size == output->size();
}

}  // namespace zip
