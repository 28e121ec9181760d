#ifndef BASE_FILES_USERS_DISKS_H_
#define BASE_FILES_USERS_DISKS_H_

#include <vector>

#include "base/files/file_path.h"

// Disks that a program of an ordinary user's serves. Such a disk says of owners and modes what it
// likes, also that all of it is root's, and may never answer. Only root has anything to lose by
// that.
namespace base {

// Whether what is open lies on one. False for other users than root.
bool IsOnUsersDisk(int fd);

// Unmounts those at `top` and below, and ends all waiting for them. Answers where they were. The
// system knows whose they are, so none of them is asked.
std::vector<FilePath> UnmountUsersDisks(const FilePath& top);

}  // namespace base

#endif  // BASE_FILES_USERS_DISKS_H_
