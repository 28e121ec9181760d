#ifndef BASE_FILES_READ_STREAM_H_
#define BASE_FILES_READ_STREAM_H_

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

#include <functional>
#include <span>

namespace base {

// Reads `stream` from its start, or from its current position if it can't seek. `resize(size)`
// changes the length of the output to `size`, keeps its content and returns the output. Returns
// false if `stream` is null, after a read error, and if there are more than `max_size` bytes. In
// the last case the output holds the first `max_size` bytes. Blocks.
bool ReadStreamToSpanWithMaxSize(FILE* stream, size_t max_size,
                                 const std::function<std::span<uint8_t>(size_t)>& resize);

}  // namespace base

#endif  // BASE_FILES_READ_STREAM_H_
