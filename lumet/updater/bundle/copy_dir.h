#ifndef LUMET_UPDATER_BUNDLE_COPY_DIR_H_
#define LUMET_UPDATER_BUNDLE_COPY_DIR_H_

#include <stdint.h>

#include <string>

#include "base/files/file_path.h"
#include "lumet/updater/bundle/tree_entry.h"

// Root may use these on trees that others change meanwhile: every entry is opened without following
// a link and without waiting, and judged by its descriptor. They fail at a file system that is
// mounted inside the tree, and at directories nested more than 256 deep. All of them block.
namespace updater {

// Recreates the directory `source`, which is no link, inside `destination` under its own name,
// which must not be taken there. The copy belongs to this user and has reached the disk.
//
// Directories, and files that their owner may execute, get mode 0755 if `world_readable` and 0700
// if not; other files 0644 or 0600. Links keep their text, and everything the time of its last
// change. Anything else ends the copy with false, and what was copied until then stays.
bool CopyDir(const base::FilePath& source, const base::FilePath& destination, bool world_readable);

// The same for directories that are open already. The copy is called `name`. It fails, with EFBIG,
// before it takes more than `max_size` bytes, where each entry counts 4096 besides its content.
bool CopyDirAt(int source, int destination, const std::string& name, bool world_readable,
               int64_t max_size = INT64_MAX);

// Puts a copy of the regular file `source`, with mode 0755 or 0644, in the place of what is called
// `name` in a directory that nobody else can change. Its size is taken from `bytes_left`; EFBIG
// says that this is too little. Until it is whole the copy has the spare name, which must be free:
// before the first call, delete what a killed process has left there.
inline constexpr char kSpareCopyName[] = ".tarvel-copy";
bool CopyFileOver(const TreeEntry& source, int directory, const char* name, int64_t& bytes_left);

// Gives mode 0755 to all directories and executable files at and below `path`, and 0644 to
// everything else except links. Stops at the first failure.
bool SetPermissionsRecursive(const base::FilePath& path);

}  // namespace updater

#endif  // LUMET_UPDATER_BUNDLE_COPY_DIR_H_
