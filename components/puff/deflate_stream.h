#ifndef COMPONENTS_PUFF_DEFLATE_STREAM_H_
#define COMPONENTS_PUFF_DEFLATE_STREAM_H_

#include <stddef.h>

#include <optional>

#include "components/puff/bits.h"

// A small change to what is deflated shifts all later bits of the stream. Its expanded form says
// the same in whole bytes, so two versions have much in common again, and it can be packed without
// compressing anything:
//
//   stream  = block... padding
//   block   = header (stored | symbol... 0x00)
//   header  = the bits of the block's header, filled up with zeroes
//   stored  = padding, then the block's two lengths and its bytes
//   symbol  = a count from 1 to 127 and so many literals
//           | two bytes 0x8000 + distance - 1, the high one first, and one byte length - 3
//   padding = one byte with the bits that stood before the next byte of the stream
//
// Both functions take hostile input. They append to `*output`, and fail if it gets longer than
// `max_size`. After a failure the end of `*output` means nothing.
namespace puff {

// `*output` has at most this many bytes more than `max_size` when a function fails because of that.
inline constexpr size_t kMaxOverrun = size_t{1} << 17;

// Expands the stream at the start of `packed`, and answers how many bytes it took there.
std::optional<size_t> ExpandStream(ByteSpan packed, size_t max_size, Bytes* output);

// Gives back the stream of which `expanded` was made, bit for bit. The exception is a stream that
// spells the length 258 in the longer of the two possible ways.
bool PackStream(ByteSpan expanded, size_t max_size, Bytes* output);

}  // namespace puff

#endif  // COMPONENTS_PUFF_DEFLATE_STREAM_H_
