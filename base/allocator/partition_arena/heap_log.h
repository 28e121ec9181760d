#ifndef BASE_ALLOCATOR_PARTITION_ARENA_HEAP_LOG_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_HEAP_LOG_H_

#include <stddef.h>

// Writes the heap's log messages to standard error. The heap can't use the logging of `base`, which
// allocates memory.
namespace partition_arena {

// The severities. A negative severity means a verbose message, which isn't written.
constexpr int kLogInfo = 0, kLogWarning = 1, kLogError = 2, kLogFatal = 3;

// Writes `text`, and a line feed if `text` doesn't end with one. Does nothing if `text` is null or
// `severity` is negative.
void RawWriteToStandardError(int severity, const char* text);

// Collects one line, such as "[ERROR:file.cc(92)] text", and writes it when the object is
// destroyed. The line is cut off after 255 characters. If the severity is `kLogFatal`, the process
// then ends. Leaves `errno` unchanged.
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

// A message that ends with the description of the error number `error`, such as ": Cannot allocate
// memory (12)".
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
