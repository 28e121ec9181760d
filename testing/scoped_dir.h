#ifndef TESTING_SCOPED_DIR_H_
#define TESTING_SCOPED_DIR_H_

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "base/core/check.h"

namespace testing {

// A new directory that goes with the object, for code that stands below base/files.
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

  std::string operator/(const std::string& name) const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

// The whole file, empty if there is none.
inline std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace testing

#endif  // TESTING_SCOPED_DIR_H_
