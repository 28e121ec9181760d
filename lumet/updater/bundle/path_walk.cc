#include "lumet/updater/bundle/path_walk.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <linux/magic.h>
#include <mntent.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/core/lock.h"
#include "base/core/time_ticks.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/files/users_disks.h"
#include "base/strings/string_split.h"

namespace updater {
namespace {

// Returns whether `entry` is an automount point (autofs) at which nothing is mounted yet.
bool IsAwaitingItsDisk(const TreeEntry& entry) {
  struct statfs info;
  return entry.is_mount && fstatfs(entry.fd.get(), &info) == 0 && info.f_type == AUTOFS_SUPER_MAGIC;
}

// Remembers the automount points at which no disk could be mounted. If more than five attempts to
// mount a disk fail within ten seconds, systemd never tries to mount the disk again. The hourly job
// can open the same path more than five times in ten seconds. So this process tries each automount
// point at most once a minute.
//
// If another process mounts the disk in the meantime, this process finds it at once.
class FailedMounts {
 public:
  static FailedMounts& Get() {
    static auto& mounts = *new FailedMounts;
    return mounts;
  }

  void Add(const base::FilePath& place) {
    const base::AutoLock hold(lock_);
    failures_[place] = base::TimeTicks::Now();
  }

  bool HasRecent(const base::FilePath& place) {
    const base::AutoLock hold(lock_);
    const auto failure = failures_.find(place);
    return failure != failures_.end() &&
           base::TimeTicks::Now() - failure->second < base::Minutes(1);
  }

 private:
  base::Lock lock_;
  std::map<base::FilePath, base::TimeTicks> failures_;
};

// Opens a directory. If a disk is to be mounted there on demand, O_DIRECTORY makes the kernel mount
// it first.
std::optional<TreeEntry> OpenDirectory(int parent, const char* name) {
  return TreeEntry::Of(
      base::ScopedFD(openat(parent, name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)));
}

std::optional<TreeEntry> OpenComponent(int parent, const char* name) {
  std::optional<TreeEntry> entry = TreeEntry::Open(parent, name);
  if (!entry || !S_ISDIR(entry->mode)) return entry;
  if (!IsAwaitingItsDisk(*entry)) return OpenDirectory(parent, name);
  const base::FilePath place = entry->CurrentPath();
  if (!FailedMounts::Get().HasRecent(place)) {
    entry = OpenDirectory(parent, name);
    if (entry) return entry;
    FailedMounts::Get().Add(place);
  }
  errno = ENOMEDIUM;
  return std::nullopt;
}

// A line of /etc/fstab.
struct ListedMount {
  base::FilePath place;
  base::FilePath source;    // The source directory of a bind mount. Empty for any other mount.
  bool is_for_users;        // Whether ordinary users may mount something at `place`.
  bool is_checked = false;  // Set by `MayLieOnAbsentDisk`.
};

// Reads /etc/fstab. If the file doesn't exist, or if this user may not read it, returns an empty
// table. After any other failure, returns std::nullopt.
std::optional<std::vector<ListedMount>> ReadTableOfMounts() {
  const base::FilePath path = base::GetMachineRoot().Append("etc/fstab");
  const std::unique_ptr<FILE, decltype(&endmntent)> table(setmntent(path.value().c_str(), "re"),
                                                          &endmntent);
  std::vector<ListedMount> mounts;
  if (!table) return errno == ENOENT || errno == EACCES ? std::optional(mounts) : std::nullopt;
  mntent line;
  char texts[4096];
  while (getmntent_r(table.get(), &line, texts, sizeof(texts))) {
    ListedMount& mount = mounts.emplace_back();
    mount.place = base::FilePath(line.mnt_dir).StripTrailingSeparators();
    if (hasmntopt(&line, "bind") || hasmntopt(&line, "rbind"))
      mount.source = base::FilePath(line.mnt_fsname);
    for (const char* const option : {"user", "users", "owner", "group"})
      mount.is_for_users |= hasmntopt(&line, option) != nullptr;
  }
  return ferror(table.get()) ? std::nullopt : std::optional(mounts);
}

// Returns whether only root can have mounted the file system `mount`: /etc/fstab lists its place,
// and doesn't let ordinary users mount anything there.
bool IsMountedByRoot(const TreeEntry& mount) {
  std::vector<ListedMount> lines = ReadTableOfMounts().value_or(std::vector<ListedMount>());
  const base::FilePath place = mount.CurrentPath();
  std::erase_if(lines, [&](const ListedMount& line) { return line.place != place; });
  return !lines.empty() && std::ranges::none_of(lines, &ListedMount::is_for_users) &&
         !base::IsOnUsersDisk(mount.fd.get());
}

// Opens a path from /etc/fstab. Follows symbolic links, as `mount` does.
std::optional<TreeEntry> OpenListed(const base::FilePath& path) {
  return TreeEntry::Of(base::ScopedFD(open(path.value().c_str(), O_PATH | O_CLOEXEC)));
}

bool IsMounted(const base::FilePath& place) {
  // The root directory always counts as mounted, because it needn't be a mount point in a chroot.
  if (place.value() == "/") return true;
  const std::optional<TreeEntry> entry = OpenListed(place);
  return entry && entry->is_mount && !IsAwaitingItsDisk(*entry);
}

// Returns whether `path`, which doesn't exist at the moment, may lie on a disk that isn't mounted.
// `lines` are those of /etc/fstab. Returns true even if that disk will never be mounted again.
//
// Bind mounts need a closer look. Say that /etc/fstab mounts a disk at /data, and binds /data/home
// to /home, and that `path` is /home/eve/A.app. The path may lie on the disk in each of these
// cases:
// 1. Nothing is mounted at /home.
// 2. The disk isn't mounted at /data. Then /home shows an empty directory, which lies below the
//    mount point of the disk. To notice this, the function calls itself with /data/home/eve/A.app.
// 3. The disk is mounted at /data, but /home was bound before that, and still shows the empty
//    directory. The function notices this because /data/home/eve/A.app exists, while `path`
//    doesn't.
//
// Bind mounts can form a circle, so each line is checked only once.
bool MayLieOnAbsentDisk(const base::FilePath& path, std::vector<ListedMount>& lines) {
  for (ListedMount& line : lines) {
    base::FilePath at_source = line.source;
    const bool is_above = line.place == path || line.place.AppendRelativePath(path, &at_source);
    if (!is_above || std::exchange(line.is_checked, true)) continue;
    if (!IsMounted(line.place)) return true;
    if (line.source.empty()) continue;
    if (MayLieOnAbsentDisk(at_source, lines) || base::PathExists(at_source)) return true;
    const std::optional<TreeEntry> source = OpenListed(line.source);
    if (!source) continue;
    at_source = source->CurrentPath();
    line.place.AppendRelativePath(path, &at_source);
    if (MayLieOnAbsentDisk(at_source, lines)) return true;
  }
  return false;
}

// Opens a path one component at a time. Each component is looked up through the file descriptor of
// the previous one. So another user can't replace a directory after it was checked.
class PathWalk {
 public:
  explicit PathWalk(LastLink last_link) : last_link_(last_link) {}

  std::optional<TreeEntry> To(std::string_view path) {
    asked_for_ = path;
    if (!PushFront(path)) return std::nullopt;
    while (!names_.empty()) {
      const std::string name = std::move(names_.back());
      names_.pop_back();
      if (!Enter(name)) return std::nullopt;
    }
    return std::move(here_);
  }

 private:
  bool PushFront(std::string_view path) {
    const std::vector<std::string> names =
        base::SplitString(path, "/", base::WhitespaceHandling::kKeep, base::SplitResult::kNonEmpty);
    names_.insert(names_.end(), names.rbegin(), names.rend());
    return !path.starts_with('/') || Enter("/");
  }

  bool Enter(const std::string& name) {
    if (name == ".." && others_can_change_path_ && !MayFollowUntrusted()) return false;
    std::optional<TreeEntry> entry =
        OpenComponent(here_ ? here_->fd.get() : AT_FDCWD, name.c_str());
    if (!entry) return ReportMissing(name);
    if (S_ISLNK(entry->mode) && (!names_.empty() || last_link_ == LastLink::kFollow))
      return Follow(*entry);
    if (entry->is_mount && !MayEnterMount(*entry)) return false;
    entry->is_fixed = !others_can_change_path_;
    others_can_change_path_ = !entry->FixesEntries();
    here_ = std::move(entry);
    return true;
  }

  // Follows a symbolic link. If root runs this process, fails if another user can have chosen where
  // the link leads.
  //
  // It isn't enough that the link belongs to root. Root may have created the link in a user's
  // folder. The user can then move it to the place of another folder on the path, and so lead root
  // to the link's target. The user can also move it into a sticky directory such as /tmp, so links
  // in such a directory aren't followed either.
  bool Follow(const TreeEntry& link) {
    if ((link.owner != 0 || others_can_change_path_) && !MayFollowUntrusted()) return false;
    if (--links_left_ < 0) {
      errno = ELOOP;
      return false;
    }
    char target[PATH_MAX];
    const ssize_t length = readlinkat(link.fd.get(), "", target, sizeof(target));
    return length > 0 && PushFront({target, static_cast<size_t>(length)});
  }

  bool MayEnterMount(const TreeEntry& mount) {
    struct statfs info;
    if (fstatfs(mount.fd.get(), &info) != 0) return false;
    // Users can mount disks and images that they have prepared, and FUSE file systems. There, a
    // user's link can seem to belong to root. All these file systems are mounted with "nosuid",
    // since they could contain set-user-id programs. So nothing on a file system with "nosuid" is
    // trusted, unless only root can have mounted it.
    if ((info.f_flags & ST_NOSUID) && !IsMountedByRoot(mount)) others_can_change_path_ = true;
    return info.f_type != PROC_SUPER_MAGIC || MayFollowUntrusted();
  }

  // Always returns false. Sets errno to ENOMEDIUM if the missing path may lie on a disk that isn't
  // mounted. Looks for two forms of the path in /etc/fstab, because either can be listed there: the
  // path as the caller has given it, and the path without symbolic links.
  bool ReportMissing(const std::string& name) {
    const int error = errno;
    if ((error == ENOENT || error == ENOTDIR) && here_) {
      base::FilePath missing = here_->CurrentPath().Append(name);
      for (auto next = names_.rbegin(); next != names_.rend(); ++next)
        missing = missing.Append(*next);
      std::optional<std::vector<ListedMount>> lines = ReadTableOfMounts();
      // Removes "//", "." and "..", because /etc/fstab lists paths without them.
      // `base::MakeAbsoluteFilePathLexically` would keep a "//" at the beginning of the path.
      const base::FilePath asked_for(asked_for_.lexically_normal().native());
      const bool may_come_back =
          !lines || MayLieOnAbsentDisk(missing, *lines) || MayLieOnAbsentDisk(asked_for, *lines);
      errno = may_come_back ? ENOMEDIUM : error;
    }
    return false;
  }

  // Returns whether this process may follow a link or ".." although another user can choose where
  // it leads. Root may not, because the other user could then use root's rights for files of their
  // choice. Sets errno to ELOOP for this case.
  static bool MayFollowUntrusted() {
    errno = ELOOP;
    return geteuid() != 0;
  }

  const LastLink last_link_;
  std::filesystem::path asked_for_;
  std::vector<std::string> names_;  // The components that are still to be opened, in reverse order.
  std::optional<TreeEntry> here_;
  // Whether users other than root can change one of the directories that were entered so far.
  bool others_can_change_path_ = false;
  int links_left_ = 40;
};

}  // namespace

std::optional<TreeEntry> WalkTo(const base::FilePath& path, LastLink last_link) {
  if (!path.IsAbsolute()) {
    errno = EINVAL;
    return std::nullopt;
  }
  return PathWalk(last_link).To(path.value());
}

}  // namespace updater
