#ifndef BASE_STRINGS_STRINGPRINTF_H_
#define BASE_STRINGS_STRINGPRINTF_H_

#include <stddef.h>

#include <string>

// Functions that format text like printf. The compiler checks the arguments against the format.
namespace base {

[[gnu::format(printf, 1, 2)]] std::string StringPrintf(const char* format, ...);

[[gnu::format(printf, 2, 3)]] void AppendPrintf(std::string* output, const char* format, ...);

// Writes as much of the text as fits into `size` bytes, with a terminating zero unless `size` is 0.
// Returns the length of the whole text. Does not allocate.
[[gnu::format(printf, 3, 4)]] int FormatToBuffer(char* buffer, size_t size, const char* format,
                                                 ...);

}  // namespace base

#endif  // BASE_STRINGS_STRINGPRINTF_H_
