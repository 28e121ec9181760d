#ifndef BASE_FILES_ROOT_OWNED_FILE_H_
#define BASE_FILES_ROOT_OWNED_FILE_H_

#include "base/files/file.h"
#include "base/files/file_path.h"

namespace base {

// Opens for reading a file that only root can have written: a regular file in a directory, both of
// which belong to root, can't be written by group or others, and are no links. Nor does root
// believe that of a disk that a user's program serves. What was opened is checked, not the path.
// The error is FILE_ERROR_NOT_FOUND when there is nothing, and FILE_ERROR_SECURITY for what can't
// be trusted. Blocks, but never waits for a pipe or a device.
File OpenRootOwnedFile(const FilePath& path);

}  // namespace base

#endif  // BASE_FILES_ROOT_OWNED_FILE_H_
