#ifndef BASE_FILES_SCOPED_TEMP_DIR_H_
#define BASE_FILES_SCOPED_TEMP_DIR_H_

#include <string_view>

#include "base/files/file_path.h"

namespace base {

// Owns at most one temporary directory and deletes it with everything in it when the object goes.
class ScopedTempDir {
 public:
  ScopedTempDir() = default;
  ScopedTempDir(const ScopedTempDir&) = delete;
  ScopedTempDir& operator=(const ScopedTempDir&) = delete;
  ~ScopedTempDir();

  // Make a directory in that of `GetTempDir`, or in `parent`, which is created where it is missing.
  // False, with the reason in errno, on failure, and when there is a directory already.
  bool CreateUniqueTempDir(std::string_view prefix = GetTempDirPrefix());
  bool CreateUniqueTempDirUnderPath(const FilePath& parent,
                                    std::string_view prefix = GetTempDirPrefix());

  static constexpr std::string_view GetTempDirPrefix() { return "scoped_dir"; }

  bool IsValid() const { return !path_.empty(); }
  // Empty when there is none.
  const FilePath& GetPath() const { return path_; }

 private:
  FilePath path_;
};

}  // namespace base

#endif  // BASE_FILES_SCOPED_TEMP_DIR_H_
