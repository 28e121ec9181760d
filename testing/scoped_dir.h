#ifndef TESTING_SCOPED_DIR_H_
#define TESTING_SCOPED_DIR_H_

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

#include "base/core/check.h"

// Files for tests that don't link base/files. All others use testing/file_fixture.h.
namespace testing {

// A new directory that goes with the object.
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

// The whole file, empty if there is none.
inline std::string ReadFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Makes the file and the directories above it where they are missing, and replaces what it held.
inline void WriteFile(const std::filesystem::path& path, std::string_view text) {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path, std::ios::binary) << text;
}

}  // namespace testing

#endif  // TESTING_SCOPED_DIR_H_
