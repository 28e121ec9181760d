#include "base/strings/stringprintf.h"

#include <stdarg.h>
#include <stdio.h>

#include "base/core/check.h"

namespace base {
namespace {

// Formats the text in a buffer on the stack. If the text is too long for this buffer, formats it a
// second time, directly into `output`.
void AppendFormatted(std::string* output, const char* format, va_list arguments) {
  char buffer[1024];
  va_list again;
  va_copy(again, arguments);
  const int length = vsnprintf(buffer, sizeof(buffer), format, arguments);
  CHECK(length >= 0);
  if (static_cast<size_t>(length) < sizeof(buffer)) {
    output->append(buffer, length);
  } else {
    const size_t start = output->size();
    output->resize(start + length);
    // The terminating zero overwrites the one that every std::string has after its last character.
    vsnprintf(output->data() + start, length + 1, format, again);
  }
  va_end(again);
}

}  // namespace

std::string StringPrintf(const char* format, ...) {
  std::string result;
  va_list arguments;
  va_start(arguments, format);
  AppendFormatted(&result, format, arguments);
  va_end(arguments);
  return result;
}

void AppendPrintf(std::string* output, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  AppendFormatted(output, format, arguments);
  va_end(arguments);
}

int FormatToBuffer(char* buffer, size_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = vsnprintf(buffer, size, format, arguments);
  va_end(arguments);
  return length;
}

}  // namespace base
