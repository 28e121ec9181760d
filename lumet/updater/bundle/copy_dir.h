#ifndef LUMET_UPDATER_BUNDLE_COPY_DIR_H_
#define LUMET_UPDATER_BUNDLE_COPY_DIR_H_

#include <stdint.h>

#include <string>

#include "base/files/file_path.h"
#include "lumet/updater/bundle/tree_entry.h"

// Functions that copy directory trees. Root may use them on trees that other users change at the
// same time: they never follow a symbolic link or wait for a pipe, and they check each entry after
// they have opened it. They fail if a file system is mounted inside the tree, or if directories are
// nested more than 256 deep. All functions block.
namespace updater {

// Copies the directory `source` into the directory `destination`. The copy has the same name, and
// belongs to the user of this process. Fails if `source` is a symbolic link, or if the name is
// taken. Returns true once the copy has been written to the disk.
//
// Directories, and files that their owner may execute, get mode 0755 if `world_readable` is true
// and 0700 otherwise. Other files get 0644 or 0600. Symbolic links are copied as links. All entries
// keep their modification times. If there is anything else in the tree, such as a pipe, the
// function returns false, and leaves what it has copied so far.
bool CopyDir(const base::FilePath& source, const base::FilePath& destination, bool world_readable);

// Copies a directory like `CopyDir`, but takes file descriptors of the two directories, and calls
// the copy `name`. Fails with EFBIG before the copy becomes larger than `max_size` bytes. Each
// entry counts 4096 bytes in addition to its content.
bool CopyDirAt(int source, int destination, const std::string& name, bool world_readable,
               int64_t max_size = INT64_MAX);

// Replaces the entry `name` of a directory by a copy of the regular file `source`. The caller must
// make sure that no other user can change the directory. The copy gets mode 0755 if anybody may
// execute `source`, and 0644 otherwise. Subtracts the size of the file from `bytes_left`.
// Fails with EFBIG if the file is larger than `bytes_left`.
//
// The copy is first written to a file called `kSpareCopyName`. If the process is killed, this file
// stays in the directory, and the next call would fail. So delete the file before the first call.
inline constexpr char kSpareCopyName[] = ".tarvel-copy";
bool CopyFileOver(const TreeEntry& source, int directory, const char* name, int64_t& bytes_left);

// Sets mode 0755 for all directories and executable files at and below `path`, and 0644 for all
// other files. Doesn't change symbolic links. Stops at the first failure.
bool SetPermissionsRecursive(const base::FilePath& path);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_COPY_DIR_H_
