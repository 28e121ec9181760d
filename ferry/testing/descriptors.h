/*
 * Lets tests count this process's open descriptors, and pass short texts through memory files.
 */
#ifndef FERRY_TESTING_DESCRIPTORS_H_
#define FERRY_TESTING_DESCRIPTORS_H_

#include <sys/mman.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "base/core/check.h"
#include "base/core/scoped_fd.h"

namespace ferry::test {

// The count includes the descriptor that the iterator itself holds open, so only differences
// between two counts are meaningful.
inline size_t CountDescriptors() {
  using Entries = std::filesystem::directory_iterator;
  return static_cast<size_t>(std::distance(Entries("/proc/self/fd"), Entries()));
}

// Returns a memory file that contains `text`. Tests recognize the file by its text.
inline base::ScopedFD FileWith(const std::string& text) {
  base::ScopedFD file(memfd_create("test", MFD_CLOEXEC));
  CHECK(write(file.get(), text.data(), text.size()) == static_cast<ssize_t>(text.size()));
  return file;
}

// Reads from offset 0, whatever the file's position is, and returns at most 100 bytes.
inline std::string TextOf(const base::ScopedFD& file) {
  char text[100];
  const ssize_t size = pread(file.get(), text, sizeof(text), 0);
  return size < 0 ? "(no file)" : std::string(text, size);
}

}  // namespace ferry::test

#endif  // FERRY_TESTING_DESCRIPTORS_H_
