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

// A place where nothing is mounted until somebody asks.
bool IsAwaitingItsDisk(const TreeEntry& entry) {
  struct statfs info;
  return entry.is_mount && fstatfs(entry.fd.get(), &info) == 0 && info.f_type == AUTOFS_SUPER_MAGIC;
}

// The places whose disk couldn't be mounted on demand. systemd gives such a place up for good after
// five failures within ten seconds, and one hourly job looks far more often. So this process asks
// for each of these disks once a minute. One that others have mounted meanwhile is there at once.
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

// Asked for a directory, the system first mounts what it mounts on demand.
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
  base::FilePath source;    // The directory that a bind mount shows there; else empty.
  bool is_for_users;        // They can mount something there.
  bool is_checked = false;  // By `MayLieOnAbsentDisk`.
};

// Nothing if the table can't be read just now. None, or one that isn't for this user, lists
// nothing.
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

// Whether /etc/fstab names the place, and lets no user mount anything there.
bool IsMountedByRoot(const TreeEntry& mount) {
  std::vector<ListedMount> lines = ReadTableOfMounts().value_or(std::vector<ListedMount>());
  const base::FilePath place = mount.CurrentPath();
  std::erase_if(lines, [&](const ListedMount& line) { return line.place != place; });
  return !lines.empty() && std::ranges::none_of(lines, &ListedMount::is_for_users) &&
         !base::IsOnUsersDisk(mount.fd.get());
}

// The table may name links, and what it lists is where these lead.
std::optional<TreeEntry> OpenListed(const base::FilePath& path) {
  return TreeEntry::Of(base::ScopedFD(open(path.value().c_str(), O_PATH | O_CLOEXEC)));
}

bool IsMounted(const base::FilePath& place) {
  if (place.value() == "/") return true;  // In a chroot it isn't a mount.
  const std::optional<TreeEntry> entry = OpenListed(place);
  return entry && entry->is_mount && !IsAwaitingItsDisk(*entry);
}

// Also if the disk is only mounted now and then, and if it will never come again: that can't be
// told from one that is late.
//
// If a disk was away when its mount point was bound elsewhere, the bind mount lacks what the disk
// has, even once that is back. So its source has to lack it as well. Bind mounts can lead in a
// circle: each line counts once.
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

// Goes one component at a time and holds on to each, so that nothing can be exchanged between a
// look at it and its use.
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

  // The link's owner alone proves nothing: a user can have a link or a directory of their own given
  // to root by putting it in place of the application, and then move it further up the path. A
  // sticky directory is no obstacle to that: users may move a whole tree of root's into it.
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
    // Users can have disks, images and programs of their own mounted, which say of owners what they
    // like. So that no set-user-id program comes from there, these are always "nosuid".
    if ((info.f_flags & ST_NOSUID) && !IsMountedByRoot(mount)) others_can_change_path_ = true;
    return info.f_type != PROC_SUPER_MAGIC || MayFollowUntrusted();
  }

  // An unmounted disk has taken along what lies on it. /etc/fstab may name its place as the path
  // does, through links, or as it really is.
  bool ReportMissing(const std::string& name) {
    const int error = errno;
    if ((error == ENOENT || error == ENOTDIR) && here_) {
      base::FilePath missing = here_->CurrentPath().Append(name);
      for (auto next = names_.rbegin(); next != names_.rend(); ++next)
        missing = missing.Append(*next);
      std::optional<std::vector<ListedMount>> lines = ReadTableOfMounts();
      // /etc/fstab names its places without "//", "." and "..".
      const base::FilePath asked_for(asked_for_.lexically_normal().native());
      const bool may_come_back =
          !lines || MayLieOnAbsentDisk(missing, *lines) || MayLieOnAbsentDisk(asked_for, *lines);
      errno = may_come_back ? ENOMEDIUM : error;
    }
    return false;
  }

  // Where others could lead the way elsewhere. Only root has anything to lose by that.
  static bool MayFollowUntrusted() {
    errno = ELOOP;
    return geteuid() != 0;
  }

  const LastLink last_link_;
  std::filesystem::path asked_for_;
  std::vector<std::string> names_;  // What is still ahead, the next one last.
  std::optional<TreeEntry> here_;
  bool others_can_change_path_ = false;  // They can add entries to one of the directories so far.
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
