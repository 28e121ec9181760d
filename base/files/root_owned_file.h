#ifndef BASE_FILES_ROOT_OWNED_FILE_H_
#define BASE_FILES_ROOT_OWNED_FILE_H_

#include "base/files/file.h"
#include "base/files/file_path.h"

namespace base {

// Opens a file for reading if only root can have written it. That holds if the file is a regular
// file, if the file and its directory belong to root, if neither group nor others can write to
// them, and if neither is a symbolic link. A file on a disk that a user's program serves (FUSE) is
// refused, since such a disk can claim that everything belongs to root. The checks look at the
// opened file, so nobody can exchange it after them.
//
// The error is FILE_ERROR_NOT_FOUND if there is no file, and FILE_ERROR_SECURITY if the file isn't
// trusted. Blocks, but never waits for a named pipe or a device.
File OpenRootOwnedFile(const FilePath& path);

}  // namespace base

#endif  // BASE_FILES_ROOT_OWNED_FILE_H_
