#ifndef BASE_ALLOCATOR_PARTITION_ARENA_HEAP_LOG_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_HEAP_LOG_H_

#include <stddef.h>

// The heap's own way to standard error. The logging of `base` allocates, and lies above it.
namespace partition_arena {

// Severities; negative ones are verbose.
constexpr int kLogInfo = 0, kLogWarning = 1, kLogError = 2, kLogFatal = 3;

// Writes `text`, and a line feed if it doesn't end with one. Ignores null and verbose texts.
void RawWriteToStandardError(int severity, const char* text);

// One line, "[ERROR:file.cc(92)] text", cut at 255 characters and written when the object goes. A
// fatal one then ends the process. Keeps `errno`.
class HeapLogMessage {
 public:
  HeapLogMessage(const char* file, int line, int severity);
  ~HeapLogMessage();
  HeapLogMessage(const HeapLogMessage&) = delete;

  HeapLogMessage& operator<<(const char* text);
  HeapLogMessage& operator<<(int number);

 private:
  const int severity_;
  const int saved_errno_;
  size_t length_ = 0;
  char text_[256];
};

// A line that ends with what the kernel answered: ": Cannot allocate memory (12)".
class HeapMachLogMessage : public HeapLogMessage {
 public:
  HeapMachLogMessage(const char* file, int line, int severity, int error)
      : HeapLogMessage(file, line, severity), error_(error) {}
  ~HeapMachLogMessage();

 private:
  const int error_;
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_HEAP_LOG_H_
