#ifndef BASE_STRINGS_BYTE_COUNT_H_
#define BASE_STRINGS_BYTE_COUNT_H_

#include <stdint.h>

#include <string>

namespace base {

// Returns a number of bytes for people to read: "512B", "3MiB", "1049600B (1.001MiB)". Terminates
// the process if `bytes` is negative.
std::string FormatBytes(int64_t bytes);

}  // namespace base

#endif  // BASE_STRINGS_BYTE_COUNT_H_
