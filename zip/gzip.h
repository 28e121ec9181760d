#ifndef ZIP_GZIP_H_
#define ZIP_GZIP_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <string>

// Decodes small gzip streams in memory.
namespace zip {

// Decodes the gzip stream at the start of `source` and ignores what follows the stream. Returns the
// status of zlib:
//
//    0  success; `*length` is the number of decoded bytes
//   -3  the stream is damaged or truncated
//   -5  `destination` is too small, or one of the buffers has 4 GiB or more
int InflateGzipBuffer(std::span<uint8_t> destination, size_t* length,
                      std::span<const uint8_t> source);

// Returns the decoded size that the last four bytes of a gzip stream state, or 0 if there are fewer
// than four bytes.
uint32_t ReadGzipTrailerSize(std::span<const uint8_t> stream);

// Decodes a whole gzip stream into `*output`. Returns false if the stream is damaged, or if the
// last four bytes of `stream` don't state the decoded size, as when other data follows the gzip
// stream. Also returns false if the stated size is above 64 MiB. This limit is for untrusted
// streams, since memory of the stated size is allocated before anything is decoded. `*output` is
// unspecified after a failure.
bool GunzipToString(std::span<const uint8_t> stream, std::string* output);

}  // namespace zip

#endif  // ZIP_GZIP_H_
