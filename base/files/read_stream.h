#ifndef BASE_FILES_READ_STREAM_H_
#define BASE_FILES_READ_STREAM_H_

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

#include <functional>
#include <span>

namespace base {

// Reads `stream` from its start, or from where it is if it can't be rewound. `resize` gives the
// output the length that it is told, keeps what is in it, and returns it. False for a null stream,
// after an error, and when there are more than `max_size` bytes: the output then has the first of
// them. Blocks.
bool ReadStreamToSpanWithMaxSize(FILE* stream, size_t max_size,
                                 const std::function<std::span<uint8_t>(size_t)>& resize);

}  // namespace base

#endif  // BASE_FILES_READ_STREAM_H_
