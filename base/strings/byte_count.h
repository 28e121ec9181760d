#ifndef BASE_STRINGS_BYTE_COUNT_H_
#define BASE_STRINGS_BYTE_COUNT_H_

#include <stdint.h>

#include <string>

namespace base {

// A number of bytes for people to read: "512B", "3MiB", "1049600B (1.001MiB)". A negative number
// ends the process.
std::string FormatBytes(int64_t bytes);

}  // namespace base

#endif  // BASE_STRINGS_BYTE_COUNT_H_
