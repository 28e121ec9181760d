#include "lumet/updater/bundle/staged_bundle.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/strings/string_number_conversions.h"
#include "lumet/updater/bundle/copy_dir.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/staging_directory.h"

namespace updater {
namespace {

constexpr int kOpenDirectory = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

std::optional<TreeEntry> WalkToParent(const base::FilePath& path) {
  return WalkTo(path.DirName(), LastLink::kFollow);
}

base::ScopedFD Open(const std::optional<TreeEntry>& directory) {
  return base::ScopedFD(directory ? open(directory->ProcPath().c_str(), kOpenDirectory) : -1);
}

// Makes a user the owner of an entry and of everything in it. Skips entries that already belong to
// that user: on some file systems everything belongs to one user, and every attempt to change an
// owner fails.
//
// Changes the owner of a directory only after everything in it. If the user owned the directory
// first, they could move a file of root from another folder of theirs into it, and this function
// would make them the owner of that file.
bool GiveTreeTo(uid_t user, gid_t group, const TreeEntry& entry, int depth = 0) {
  const auto give_child = [&](const char*, const TreeEntry& child) {
    return GiveTreeTo(user, group, child, depth + 1);
  };
  return (!S_ISDIR(entry.mode) || ForEachEntry(entry.fd.get(), depth, give_child)) &&
         (entry.owner == user || fchownat(entry.fd.get(), "", user, group, AT_EMPTY_PATH) == 0);
}

// Returns whether nothing is mounted in a bundle. If something is, deleting the bundle would stop
// half-way.
bool CanBeDeleted(const TreeEntry& entry) {
  return IsTrueOfTree(entry, [](const TreeEntry&) { return true; });
}

}  // namespace

StagedBundle::~StagedBundle() {
  if (staging_.IsValid() &&
      !DeleteStagingDirectory(parent_.GetPlatformFile(), staging_name_, staging_.GetPlatformFile()))
    PLOG(WARNING) << "Left behind, since it can't be deleted: "
                  << destination_.DirName().Append(staging_name_);
}

bool StagedBundle::CopyFrom(const base::FilePath& source, const base::FilePath& destination,
                            bool world_readable) {
  CHECK(!parent_.IsValid());
  errno = 0;  // Some of the failures below don't set errno.
  destination_ = destination;
  name_ = destination.BaseName().value();
  const std::optional<TreeEntry> parent = WalkToParent(destination);
  is_fixed_ = parent && parent->FixesEntries();
  parent_ = base::File(Open(parent));
  const base::ScopedFD from(
      open(source.StripTrailingSeparators().value().c_str(), kOpenDirectory | O_NOFOLLOW));
  if (parent_.IsValid() && from.is_valid()) {
    TidyStagingDirectories(parent_.GetPlatformFile());
    staging_ = base::File(MakeStagingDirectory(parent_.GetPlatformFile(), &staging_name_));
    is_copied_ = staging_.IsValid() &&
                 CopyDirAt(from.get(), staging_.GetPlatformFile(), kCopyName, world_readable);
  }
  if (!is_copied_) {
    failure_ = errno;
    PLOG(ERROR) << "Cannot copy " << source << " beside " << destination;
  }
  return is_copied_;
}

base::FilePath StagedBundle::path() const {
  CHECK(is_copied_);
  return base::FilePath("/proc/thread-self/fd")
      .Append(base::NumberToString(staging_.GetPlatformFile()))
      .Append(kCopyName);
}

bool StagedBundle::PutInPlace() {
  CHECK(is_copied_);
  is_copied_ = false;
  const std::optional<TreeEntry> old = TreeEntry::Open(parent_.GetPlatformFile(), name_.c_str());
  const bool is_in_place = old ? Replace(*old) : GiveToUser(nullptr) && MoveCopy(0);
  if (!is_in_place) {
    failure_ = errno;
    PLOG(ERROR) << "Cannot put " << name_ << " in place";
    if (!RestoreBundle(parent_.GetPlatformFile(), staging_.GetPlatformFile())) staging_.Close();
    return false;
  }
  if (parent_.Flush()) return true;
  failure_ = errno;
  PLOG(ERROR) << "Cannot flush the directory of " << name_;
  // The new bundle is in place, but this change may not be on the disk yet. After a loss of power,
  // the old bundle may be at the destination again. So the destructor must not delete the old
  // bundle's files now. `TidyStagingDirectories` deletes them later.
  staging_.Close();
  return false;
}

bool StagedBundle::Replace(const TreeEntry& old) {
  if (!S_ISDIR(old.mode)) {
    errno = ENOTDIR;
    return false;
  }
  // The kernel doesn't let ordinary users move a directory that they can't write to. So this makes
  // the old bundle writable for its owner.
  if (geteuid() != 0 && !(old.mode & S_IWUSR)) chmod(old.ProcPath().c_str(), old.mode | S_IWUSR);
  if (!GiveToUser(&old)) return false;
  if (MoveCopy(RENAME_EXCHANGE)) return true;
  const bool can_exchange = errno != EINVAL && errno != EXDEV;
  return !can_exchange && ReplaceInSteps(old);
}

// Makes an ordinary user the owner of the new copy, if users other than root can move the
// destination. The new owner is the owner of the old bundle. If there is no old bundle, or if it
// belongs to root, the new owner is the owner of the parent directory.
bool StagedBundle::GiveToUser(const TreeEntry* old) const {
  if (geteuid() != 0 || is_fixed_) return true;
  struct stat info = {};
  if (old && fstat(old->fd.get(), &info) != 0) return false;
  if (info.st_uid == 0 && fstat(parent_.GetPlatformFile(), &info) != 0) return false;
  if (info.st_uid == 0) return true;
  const std::optional<TreeEntry> copy = TreeEntry::Open(staging_.GetPlatformFile(), kCopyName);
  return copy && GiveTreeTo(info.st_uid, info.st_gid, *copy);
}

bool StagedBundle::ReplaceInSteps(const TreeEntry& old) {
  const int parent = parent_.GetPlatformFile();
  const int staging = staging_.GetPlatformFile();
  if (mkdirat(staging, kRestoreDirectory, 0700) != 0) return false;
  base::File restore(openat(staging, kRestoreDirectory, kOpenDirectory));
  const auto move_to_restore = [&](int from_parent, const char* from) {
    return renameat(from_parent, from, restore.GetPlatformFile(), name_.c_str()) == 0;
  };
  if (move_to_restore(parent, name_.c_str())) return MoveCopy(0);
  // The old bundle can't be moved. This happens on an overlay file system if the bundle comes from
  // a lower layer, such as the image of a container. So the old bundle has to be deleted before the
  // new one can take its place.
  //
  // If the process is killed in between, `RestoreBundle` puts the bundle from the directory "old"
  // in place. So this function first moves the new bundle to "old", then deletes the old bundle,
  // and then moves the new one to the destination.
  //
  // A copy of the old bundle in "old" wouldn't be safe. The old bundle may contain files that only
  // root can read, but the copies would belong to the user, who could then read them.
  return errno == EXDEV && CanBeDeleted(old) && move_to_restore(staging, kCopyName) &&
         mkdirat(staging, kCopyName, 0700) == 0 && restore.Flush() && staging_.Flush() &&
         parent_.Flush() && chmod(old.ProcPath().c_str(), kModeOfPartlyDeleted) == 0 &&
         base::DeleteRecursivelyAt(parent, name_.c_str()) &&
         renameat(restore.GetPlatformFile(), name_.c_str(), parent, name_.c_str()) == 0;
}

bool StagedBundle::MoveCopy(unsigned flags) {
  return renameat2(staging_.GetPlatformFile(), kCopyName, parent_.GetPlatformFile(), name_.c_str(),
                   flags) == 0;
}

std::optional<bool> FinishInterruptedReplacement(const base::FilePath& path) {
  const base::ScopedFD parent = Open(WalkToParent(path));
  if (!parent.is_valid()) return std::nullopt;
  TidyStagingDirectories(parent.get());
  return true;
}

}  // namespace updater
