/*
 * Builds each log line in a fixed buffer inside the message object. The constructor writes the
 * prefix, `<<` appends, and the destructor writes out the line. `HeapMachLogMessage` adds its
 * error text in its own destructor, which runs before that of the base class.
 */
#include "base/allocator/partition_arena/heap_log.h"

#include <errno.h>
#include <string.h>
#include <unistd.h>

#include <string_view>

#include "base/allocator/partition_arena/layout.h"
#include "base/allocator/partition_arena/safe_format.h"

namespace partition_arena {
namespace {

constexpr const char* kSeverityNames[] = {"INFO", "WARNING", "ERROR", "FATAL"};

void WriteToStandardError(std::string_view text) {
  // `write` may accept only part of the text, so the loop continues with the rest. It gives up on
  // an error other than an interruption by a signal.
  while (!text.empty()) {
    const ssize_t written = TEMP_FAILURE_RETRY(write(STDERR_FILENO, text.data(), text.size()));
    if (written < 0) return;
    text.remove_prefix(static_cast<size_t>(written));
  }
}

const char* BaseName(const char* path) {
  const size_t separator = std::string_view(path).find_last_of("/\\");
  return separator == std::string_view::npos ? path : path + separator + 1;
}

}  // namespace

void RawWriteToStandardError(int severity, const char* text) {
  if (!text || severity < 0) return;
  WriteToStandardError(text);
  if (!std::string_view(text).ends_with('\n')) WriteToStandardError("\n");
}

HeapLogMessage::HeapLogMessage(const char* file, int line, int severity)
    : severity_(severity), saved_errno_(errno) {
  errno = 0;
  *this << "[";
  // A severity of -2 gives "VERBOSE2".
  if (severity < 0) {
    *this << "VERBOSE" << -severity;
  } else {
    *this << (severity <= kLogFatal ? kSeverityNames[severity] : "UNKNOWN");
  }
  *this << ":" << BaseName(file) << "(" << line << ")] ";
}

HeapLogMessage::~HeapLogMessage() {
  *this << "\n";
  // `length_` is at most 255, so this stays inside the buffer. If the line was cut off, its line
  // feed was dropped too, and `RawWriteToStandardError` adds one.
  text_[length_] = '\0';
  RawWriteToStandardError(severity_, text_);
  // Comes after the write, so that a fatal message appears before the process ends.
  Require(severity_ != kLogFatal);
  errno = saved_errno_;
}

HeapLogMessage& HeapLogMessage::operator<<(const char* text) {
  while (*text && length_ < sizeof(text_) - 1) text_[length_++] = *text++;
  return *this;
}

HeapLogMessage& HeapLogMessage::operator<<(int number) {
  // The longest number, -2147483648, needs 12 bytes with its terminator.
  char digits[13];
  SafeFormat(digits, sizeof(digits), "%d", {number});
  return *this << digits;
}

HeapMachLogMessage::~HeapMachLogMessage() {
  char ending[256];
  // `strerror` would look for a translation of the text, which allocates memory.
  const char* const description = strerrordesc_np(error_);
  // An unknown error 256 gives ": Unknown error (0x00000100)".
  SafeFormat(ending, sizeof(ending), error_ < 256 ? ": %s (%d)" : ": %s (0x%08x)",
             {description ? description : "Unknown error", error_});
  *this << ending;
}

}  // namespace partition_arena
