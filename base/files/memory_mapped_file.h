#ifndef BASE_FILES_MEMORY_MAPPED_FILE_H_
#define BASE_FILES_MEMORY_MAPPED_FILE_H_

#include <stddef.h>
#include <stdint.h>

#include <span>

#include "base/files/file.h"

namespace base {

// Maps the content of a file into memory for as long as the object lives. Any thread may read the
// memory. If the file is truncated in the meantime, accessing the missing part ends the process.
class MemoryMappedFile {
 public:
  enum Access {
    READ_ONLY,
    READ_WRITE,         // Changes are written to the file.
    READ_WRITE_COPY,    // Changes never reach the file.
    READ_WRITE_EXTEND,  // Extends the file to hold the region, then like READ_WRITE.
  };

  // A part of the file. If `offset` and `size` are 0, the region is the whole file.
  struct Region {
    int64_t offset = 0;
    size_t size = 0;
  };

  MemoryMappedFile() = default;
  MemoryMappedFile(const MemoryMappedFile&) = delete;
  MemoryMappedFile& operator=(const MemoryMappedFile&) = delete;
  ~MemoryMappedFile();

  // Take ownership of `file`, which is closed on failure. They fail if the file is empty, if the
  // region doesn't lie inside the file, and if the object has a mapping already.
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
