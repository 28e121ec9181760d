#ifndef ZIP_GZIP_H_
#define ZIP_GZIP_H_

#include <stddef.h>
#include <stdint.h>

#include <span>
#include <string>

// Small gzip streams that are in memory.
namespace zip {

// Decodes the stream at the start of `source`; what follows it is ignored. The answer is zlib's
// status: 0, with the number of decoded bytes in `*length`; -3 for a damaged or truncated stream;
// -5 when `destination` is too small, or either has 4 GiB or more.
int InflateGzipBuffer(std::span<uint8_t> destination, size_t* length,
                      std::span<const uint8_t> source);

// The decoded size that the last four bytes state; 0 if there are fewer.
uint32_t ReadGzipTrailerSize(std::span<const uint8_t> stream);

// Decodes a whole gzip stream into `*output`. Returns false if the stream is damaged, or if its
// trailer states more than 64 MiB: the stream may be untrusted, and `*output` gets the stated size
// before anything is decoded. `*output` is unspecified after a failure.
bool GunzipToString(std::span<const uint8_t> stream, std::string* output);

}  // namespace zip

#endif  // ZIP_GZIP_H_
