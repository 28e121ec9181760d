#include "base/files/users_disks.h"

#include <fcntl.h>
#include <stdint.h>
#include <stdlib.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "base/core/scoped_fd.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"

namespace base {
namespace {

struct Mount {
  FilePath place;
  std::string number;  // The kernel's id of the mount.
  bool is_users;       // Whether an ordinary user's program serves the file system.
};

// Decodes a path from the kernel's table of mounts, which writes "\040" for a space.
FilePath ReadPlace(std::string_view text) {
  std::string place(text);
  for (size_t at = 0; (at = place.find('\\', at)) != std::string::npos; ++at) {
    const long character = strtol(place.substr(at + 1, 3).c_str(), nullptr, 8);
    place.replace(at, 4, 1, static_cast<char>(character));
  }
  return FilePath(place);
}

// Reads the kernel's table of mounts. This is the line of a FUSE file system that a program of user
// 1000 serves:
//
//   36 25 0:50 / /place rw,nosuid shared:1 - fuse name rw,user_id=1000,group_id=1000
//
// If a program of root serves the file system, "user_id" is 0. Other file systems have no
// "user_id", because the kernel or the host of a virtual machine (virtiofs) serves them.
std::vector<Mount> ReadMounts() {
  std::string table;
  ReadFileToString(FilePath("/proc/thread-self/mountinfo"), &table);
  std::vector<Mount> mounts;
  for (const std::string_view line :
       SplitStringToViews(table, "\n", WhitespaceHandling::kKeep, SplitResult::kNonEmpty)) {
    const std::vector<std::string_view> fields =
        SplitStringToViews(line, " ", WhitespaceHandling::kKeep, SplitResult::kAll);
    const std::string_view options = fields.back();
    const size_t user = options.find(",user_id=");
    mounts.push_back(
        {ReadPlace(fields[4]), std::string(fields.front()),
         user != std::string_view::npos && !options.substr(user).starts_with(",user_id=0,")});
  }
  return mounts;
}

// Returns the mounts at `top` or below that programs of ordinary users serve.
std::vector<Mount> FindUsersDisks(const FilePath& top) {
  std::vector<Mount> disks = ReadMounts();
  std::erase_if(disks, [&](const Mount& disk) {
    return !disk.is_users || (disk.place != top && !top.IsParent(disk.place));
  });
  return disks;
}

// Returns the number of the mount that contains the open file `fd`, or the file `path` in the
// directory `fd`. Returns an empty text on failure.
std::string MountOf(int fd, const char* path = "") {
  struct statx info = {};
  // With an empty mask, the kernel fills in the mount's id without asking the program that serves
  // the file system. That program might never answer, and might deny access even to root.
  const int result = statx(fd, path, AT_EMPTY_PATH | AT_STATX_DONT_SYNC, 0, &info);
  return result == 0 ? NumberToString(uint64_t{info.stx_mnt_id}) : "";
}

// Opens the first user's disk on the path `place`, which lies below `top`. Normally that is the
// disk mounted at `place` itself. Looks up no name on the disk, because the program that serves it
// might never answer. Returns an invalid descriptor if no user's disk is on the path.
ScopedFD OpenUsersDisk(const FilePath& top, const FilePath& place) {
  ScopedFD entry(open("/", O_PATH | O_CLOEXEC));
  std::string mount = MountOf(entry.get());
  for (const std::string& name : place.SplitComponents()) {
    entry = ScopedFD(openat(entry.get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!entry.is_valid()) break;
    const std::string above = std::exchange(mount, MountOf(entry.get()));
    // Reads the kernel's table of mounts again, because another file system may have got the mount
    // number that an older table lists for a user's disk. While `entry` is open, its mount number
    // can't pass to another mount.
    if (mount != above && std::ranges::count(FindUsersDisks(top), mount, &Mount::number))
      return entry;
  }
  return {};
}

}  // namespace

bool IsOnUsersDisk(int fd) {
  if (geteuid() != 0) return false;
  const std::string mount = MountOf(fd);
  // The mount that contains the root directory isn't a user's disk, but in a chroot the kernel's
  // table may not list this mount.
  if (mount == MountOf(AT_FDCWD, "/")) return false;
  // If the table doesn't list the mount of `fd`, the file may lie on a user's disk that was
  // unmounted after `fd` was opened. So this function returns false only if the table lists the
  // mount, and no ordinary user's program serves it.
  return std::ranges::none_of(
      ReadMounts(), [&](const Mount& each) { return !each.is_users && each.number == mount; });
}

std::vector<FilePath> UnmountUsersDisks(const FilePath& top) {
  std::vector<Mount> disks = FindUsersDisks(top);
  // A disk that is mounted at /a hides a disk that was mounted at /a/b before. So the disk at the
  // shorter path has to be unmounted first.
  std::ranges::sort(disks, {}, &Mount::place);
  std::vector<FilePath> places;
  for (const Mount& disk : disks) {
    // By now, the user may have unmounted the disk, and replaced a folder of its path by a symbolic
    // link to another file system. `OpenUsersDisk` doesn't follow the link, so that file system
    // stays mounted. If the user has mounted another disk at a folder of the path, `OpenUsersDisk`
    // returns that disk, and it is unmounted here.
    const ScopedFD found = OpenUsersDisk(top, disk.place);
    if (!found.is_valid()) continue;
    const std::string itself = "/proc/thread-self/fd/" + NumberToString(found.get());
    if (umount2(itself.c_str(), MNT_DETACH | MNT_FORCE) == 0) {
      places.push_back(disk.place);
    } else {
      PLOG(ERROR) << "Cannot unmount what a user's program serves at " << disk.place;
    }
  }
  return places;
}

}  // namespace base
