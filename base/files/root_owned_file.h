#ifndef BASE_FILES_ROOT_OWNED_FILE_H_
#define BASE_FILES_ROOT_OWNED_FILE_H_

#include "base/files/file.h"
#include "base/files/file_path.h"

namespace base {

// Opens a file for reading, but only if nobody except root can have written it. For this, the file
// must be a regular file. The file and its directory must belong to root, must not be writable for
// their group or for others, and must not be symbolic links. If this process runs as root, files on
// a FUSE file system that a user's program serves are refused, since such a program can claim that
// everything belongs to root. All checks look at the opened file, so replacing the file after the
// checks has no effect.
//
// The error is FILE_ERROR_NOT_FOUND if there is no file, and FILE_ERROR_SECURITY if the file isn't
// trusted. Blocks, but never waits for a named pipe or a device.
File OpenRootOwnedFile(const FilePath& path);

}  // namespace base

#endif  // BASE_FILES_ROOT_OWNED_FILE_H_
