#include "base/files/users_disks.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <stdint.h>
#include <stdlib.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "base/core/scoped_fd.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"

namespace base {
namespace {

// A disk that some program serves.
struct ServedDisk {
  FilePath place;
  std::string mount;  // The number of that mount.
  bool is_roots;
};

// As the system's table writes it, with "\040" for a space.
FilePath ReadPlace(std::string_view text) {
  std::string place(text);
  for (size_t at = 0; (at = place.find('\\', at)) != std::string::npos; ++at) {
    const long character = strtol(place.substr(at + 1, 3).c_str(), nullptr, 8);
    place.replace(at, 4, 1, static_cast<char>(character));
  }
  return FilePath(place);
}

// A line: "36 25 0:50 / /place rw,nosuid shared:1 - fuse name rw,user_id=1000,group_id=1000"
std::vector<ServedDisk> FindServedDisks() {
  std::string table;
  ReadFileToString(FilePath("/proc/thread-self/mountinfo"), &table);
  std::vector<ServedDisk> disks;
  for (const std::string_view line :
       SplitStringToViews(table, "\n", WhitespaceHandling::kKeep, SplitResult::kNonEmpty)) {
    const std::vector<std::string_view> fields =
        SplitStringToViews(line, " ", WhitespaceHandling::kKeep, SplitResult::kAll);
    const std::string_view options = fields.back();
    const size_t user = options.find(",user_id=");
    if (user == std::string_view::npos) continue;
    disks.push_back({ReadPlace(fields[4]), std::string(fields.front()),
                     options.substr(user).starts_with(",user_id=0,")});
  }
  return disks;
}

std::string MountOf(int fd) {
  struct statx info = {};
  // Whoever asks for nothing else gets an answer also where only the user may look.
  const int result = statx(fd, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, 0, &info);
  return result == 0 ? NumberToString(uint64_t{info.stx_mnt_id}) : "";
}

}  // namespace

bool IsOnUsersDisk(int fd) {
  struct statfs info;
  if (geteuid() != 0 || (fstatfs(fd, &info) == 0 && info.f_type != FUSE_SUPER_MAGIC)) return false;
  // The user may have unmounted it since it was opened.
  const std::string mount = MountOf(fd);
  return std::ranges::none_of(FindServedDisks(), [&](const ServedDisk& disk) {
    return disk.is_roots && disk.mount == mount;
  });
}

std::vector<FilePath> UnmountUsersDisks(const FilePath& top) {
  std::vector<ServedDisk> disks = FindServedDisks();
  std::erase_if(disks, [&](const ServedDisk& disk) {
    return disk.is_roots || (disk.place != top && !top.IsParent(disk.place));
  });
  // What hides others comes first.
  std::ranges::sort(disks, {}, &ServedDisk::place);
  std::vector<FilePath> places;
  for (const ServedDisk& disk : disks) {
    const ScopedFD found(open(disk.place.value().c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    // The user may have unmounted it meanwhile, or have the path lead elsewhere.
    if (!std::ranges::count(disks, MountOf(found.get()), &ServedDisk::mount)) continue;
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
