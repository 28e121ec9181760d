#ifndef BASE_FILES_MEMORY_MAPPED_FILE_H_
#define BASE_FILES_MEMORY_MAPPED_FILE_H_

#include <stddef.h>
#include <stdint.h>

#include <span>

#include "base/files/file.h"

namespace base {

// A file's content as memory, for as long as the object lives. The memory may be read on any
// thread. Cutting the file off meanwhile makes the missing part deadly to touch.
class MemoryMappedFile {
 public:
  enum Access {
    READ_ONLY,
    READ_WRITE,         // Changes reach the file.
    READ_WRITE_COPY,    // Changes stay here.
    READ_WRITE_EXTEND,  // Like READ_WRITE, after the file was lengthened to hold the region.
  };

  // Two zeroes stand for the whole file.
  struct Region {
    int64_t offset = 0;
    size_t size = 0;
  };

  MemoryMappedFile() = default;
  MemoryMappedFile(const MemoryMappedFile&) = delete;
  MemoryMappedFile& operator=(const MemoryMappedFile&) = delete;
  ~MemoryMappedFile();

  // Both take `file` over, and close it on failure. They fail for an empty file, for a region that
  // doesn't lie inside the file, and when something is mapped already.
  bool Initialize(File file, Access access = READ_ONLY) {
    return Initialize(std::move(file), Region(), access);
  }
  bool Initialize(File file, const Region& region, Access access);

  bool IsValid() const { return length_ > 0; }
  uint8_t* data() const { return data_; }
  size_t length() const { return length_; }
  std::span<const uint8_t> bytes() const { return {data_, length_}; }

 private:
  File file_;
  uint8_t* data_ = nullptr;
  size_t length_ = 0;
};

}  // namespace base

#endif  // BASE_FILES_MEMORY_MAPPED_FILE_H_
