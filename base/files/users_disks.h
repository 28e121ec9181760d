#ifndef BASE_FILES_USERS_DISKS_H_
#define BASE_FILES_USERS_DISKS_H_

#include <vector>

#include "base/files/file_path.h"

// Finds file systems that are served by programs of ordinary users (FUSE), called users' disks
// here. Such a program can claim that every file on its disk belongs to root. It can also block
// every process that opens a file there, for ever. So root must neither trust users' disks nor wait
// for them.
namespace base {

// Returns whether the open file or directory `fd` lies on a user's disk. Always returns false if
// this process doesn't run as root. Such a process can normally access only the disks of its own
// user, and needs no protection from these disks.
bool IsOnUsersDisk(int fd);

// Unmounts all users' disks that are mounted at `top` or below, and returns where they were
// mounted. Processes that wait for one of these disks get an error. Asks only the kernel about the
// disks, because the programs that serve them might never answer.
std::vector<FilePath> UnmountUsersDisks(const FilePath& top);

}  // namespace base

#endif  // BASE_FILES_USERS_DISKS_H_
