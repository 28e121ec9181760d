#ifndef TESTING_SCOPED_DIR_H_
#define TESTING_SCOPED_DIR_H_

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

#include "base/core/check.h"

// Functions for files, for tests that don't link base/files. Other tests use
// testing/file_fixture.h.
namespace testing {

// Creates a temporary directory. The destructor deletes it.
class ScopedDir {
 public:
  ScopedDir() {
    std::string pattern = std::filesystem::temp_directory_path() / "test-XXXXXX";
    CHECK(mkdtemp(pattern.data()));
    path_ = pattern;
  }
  ScopedDir(const ScopedDir&) = delete;
  ScopedDir& operator=(const ScopedDir&) = delete;
  ~ScopedDir() { std::filesystem::remove_all(path_); }

  const std::filesystem::path& path() const { return path_; }
  std::string operator/(const std::string& name) const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

// Returns the file's content, or an empty string if the file can't be read.
inline std::string ReadFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Replaces the content of the file. Creates the file and the directories above it if they are
// missing.
inline void WriteFile(const std::filesystem::path& path, std::string_view text) {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path, std::ios::binary) << text;
}

}  // namespace testing

#endif  // TESTING_SCOPED_DIR_H_
