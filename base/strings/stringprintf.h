#ifndef BASE_STRINGS_STRINGPRINTF_H_
#define BASE_STRINGS_STRINGPRINTF_H_

#include <stddef.h>

#include <string>

// Text in the manner of printf. The compiler checks the arguments against the format.
namespace base {

[[gnu::format(printf, 1, 2)]] std::string StringPrintf(const char* format, ...);

[[gnu::format(printf, 2, 3)]] void AppendPrintf(std::string* output, const char* format, ...);

// Writes what fits, always with a terminating zero unless `size` is 0, and returns the length of
// the whole text. Does not allocate.
[[gnu::format(printf, 3, 4)]] int FormatToBuffer(char* buffer, size_t size, const char* format,
                                                 ...);

}  // namespace base

#endif  // BASE_STRINGS_STRINGPRINTF_H_
