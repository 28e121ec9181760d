#ifndef BASE_FILES_FILE_UTIL_H_
#define BASE_FILES_FILE_UTIL_H_

#include <string>

#include "base/files/file_path.h"

// Functions on paths. All of them work on the calling thread and may block.
//
// Those marked "no '..'" refuse a path that has a component "..", before they look at the disk.
namespace base {

// Whether something is there. A symbolic link counts as what it points to.
bool PathExists(const FilePath& path);

// Reads a whole file (no ".."). `*contents` holds what could be read, also after a failure; it
// may be null to ask only whether the file can be read.
bool ReadFileToString(const FilePath& path, std::string* contents);
// Fails when the file is longer than `max_size`, with the first `max_size` bytes in `*contents`.
bool ReadFileToStringWithMaxSize(const FilePath& path, std::string* contents, size_t max_size);

}  // namespace base

#endif  // BASE_FILES_FILE_UTIL_H_
