#ifndef COMPONENTS_PUFF_DEFLATE_STREAM_H_
#define COMPONENTS_PUFF_DEFLATE_STREAM_H_

#include <stddef.h>

#include <optional>

#include "components/puff/bits.h"

// Expands deflate streams, so that patches between them become small, and packs them again.
//
// A small change in a file moves all later bits of its deflate stream, so hardly any bytes of the
// old and the new stream are equal. The expanded form of a stream has the same literals, lengths
// and distances in whole bytes. There a small change in the file changes only a few bytes. Packing
// an expanded stream is fast, because it needs no search for repetitions.
//
// The expanded form looks like this:
//
//   stream  = block... padding
//   block   = header (stored | symbol... 0x00)
//   header  = the bits of the block's header, filled up with zeros
//   stored  = padding, then the two length fields of the block and its bytes
//   symbol  = a count from 1 to 127, and as many literals
//           | two bytes 0x8000 + distance - 1, the high one first, and one byte length - 3
//   padding = one byte with the unused bits before the next whole byte of the deflate stream
//
// `ExpandStream` and `PackStream` accept data from attackers. They append to `*output`, and fail if
// it gets longer than `max_size`. After a failure, the appended bytes are undefined.
namespace puff {

// If `ExpandStream` or `PackStream` fails because the output gets longer than `max_size`, the
// output can exceed `max_size` by up to this many bytes.
inline constexpr size_t kMaxOverrun = size_t{1} << 17;

// Expands the stream at the start of `packed`. Returns the size of the packed stream in bytes, or
// std::nullopt if the stream is invalid.
std::optional<size_t> ExpandStream(ByteSpan packed, size_t max_size, Bytes* output);

// Packs an expanded stream again. Returns false if `expanded` is invalid.
//
// The result is the same bit for bit as the stream that was expanded, with one exception: deflate
// has two ways to write the length 258, and the result always has the shorter one.
bool PackStream(ByteSpan expanded, size_t max_size, Bytes* output);

}  // namespace puff

#endif  // COMPONENTS_PUFF_DEFLATE_STREAM_H_
