#ifndef BASE_FILES_PATH_SERVICE_H_
#define BASE_FILES_PATH_SERVICE_H_

#include "base/files/file_path.h"

namespace base {

enum PathKey : int {
  FILE_EXE = 1,     // The running program.
  FILE_MODULE = 2,  // The same: all code is in the program itself.
  DIR_EXE = 3,
  DIR_MODULE = 4,
  DIR_ASSETS = 5,  // The bundle's "Resources", or the program's directory outside of a bundle.
  DIR_TEMP = 6,
  DIR_HOME = 7,
  DIR_USER_DESKTOP = 8,
  DIR_CURRENT = 9,
  DIR_APP_SUPPORT = 201,  // The user's.
  DIR_CACHES = 401,       // The user's.
};

// Well-known places by number. Each is found once, except for the current directory, and stays the
// answer as long as the process runs. May be used on any thread.
class PathService {
 public:
  // False, with `*result` unchanged, for other keys and where there is no such place. The place
  // need not exist. The path has no component "..".
  static bool Get(int key, FilePath* result);
};

// The file of the program, or of the shared library, whose code or constants lie at `address`.
// False, with `*path` unchanged, for other addresses.
bool GetModulePathForAddress(FilePath* path, const void* address);

}  // namespace base

#endif  // BASE_FILES_PATH_SERVICE_H_
