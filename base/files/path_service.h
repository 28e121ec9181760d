#ifndef BASE_FILES_PATH_SERVICE_H_
#define BASE_FILES_PATH_SERVICE_H_

#include "base/files/file_path.h"

namespace base {

enum PathKey : int {
  FILE_EXE = 1,     // The running program.
  FILE_MODULE = 2,  // The same, since all code is in the program.
  DIR_EXE = 3,
  DIR_MODULE = 4,
  DIR_ASSETS = 5,  // "Resources" in the bundle; without a bundle, the same as DIR_EXE.
  DIR_TEMP = 6,
  DIR_HOME = 7,
  DIR_USER_DESKTOP = 8,
  DIR_CURRENT = 9,
  DIR_APP_SUPPORT = 201,  // Of the user who runs the process.
  DIR_CACHES = 401,       // Of the user who runs the process.
};

// Returns well-known paths by their number. Each path except the current directory is determined
// once and then kept as long as the process runs. Thread-safe.
class PathService {
 public:
  // Returns false, and leaves `*result` unchanged, if the key is unknown or the path can't be
  // determined. The path contains no "..". It is returned even if nothing exists there.
  static bool Get(int key, FilePath* result);
};

// Sets `*path` to the file of the program or shared library whose code or constants lie at
// `address`. Returns false, and leaves `*path` unchanged, if there is none.
bool GetModulePathForAddress(FilePath* path, const void* address);

}  // namespace base

#endif  // BASE_FILES_PATH_SERVICE_H_
