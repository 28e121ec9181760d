#ifndef BASE_FILES_SCOPED_TEMP_DIR_H_
#define BASE_FILES_SCOPED_TEMP_DIR_H_

#include <string_view>

#include "base/files/file_path.h"

namespace base {

// Owns at most one temporary directory. The destructor deletes the directory with everything in it.
class ScopedTempDir {
 public:
  ScopedTempDir() = default;
  ScopedTempDir(const ScopedTempDir&) = delete;
  ScopedTempDir& operator=(const ScopedTempDir&) = delete;
  ~ScopedTempDir();

  // Create a temporary directory, either in the directory that `GetTempDir` returns or in `parent`,
  // which is created if it is missing. They return false if that fails, with the reason in errno,
  // and if the object already owns a directory.
  bool CreateUniqueTempDir(std::string_view prefix = GetTempDirPrefix());
  bool CreateUniqueTempDirUnderPath(const FilePath& parent,
                                    std::string_view prefix = GetTempDirPrefix());

  static constexpr std::string_view GetTempDirPrefix() { return "scoped_dir"; }

  bool IsValid() const { return !path_.empty(); }
  // Returns the path of the directory, or the empty path if the object owns no directory.
  const FilePath& GetPath() const { return path_; }

 private:
  FilePath path_;
};

}  // namespace base

#endif  // BASE_FILES_SCOPED_TEMP_DIR_H_
