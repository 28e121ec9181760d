#include "lumet/updater/bundle/staged_bundle.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string_view>

#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/system/random.h"
#include "lumet/updater/bundle/copy_dir.h"

namespace updater {
namespace {

constexpr std::string_view kWorkshopPrefix = ".tarvel-install-";
// No ".app", or whoever looks for applications would find it.
constexpr char kCopyName[] = "bundle";
constexpr int kOpenDirectory = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

bool IsOwnDirectory(const struct stat& info) {
  return S_ISDIR(info.st_mode) && info.st_uid == geteuid();
}

// Opens the directory unless the parent's owner has put something of his in its place.
base::File OpenWorkshop(int parent, const char* name) {
  base::File workshop(openat(parent, name, kOpenDirectory | O_NOFOLLOW));
  struct stat info;
  const bool is_private = fstat(workshop.GetPlatformFile(), &info) == 0 && IsOwnDirectory(info) &&
                          (info.st_mode & 077) == 0;
  return is_private ? std::move(workshop) : base::File();
}

// Deletes no more than a workshop holds, whatever else was given its name.
void DeleteWorkshop(int parent, const char* name, const base::File& workshop) {
  if (!base::DeleteRecursivelyAt(workshop.GetPlatformFile(), kCopyName) ||
      unlinkat(parent, name, AT_REMOVEDIR) != 0)
    VPLOG(1) << "Cannot delete " << name;
}

// Younger ones may be in use.
void DeleteAbandonedWorkshops(int parent) {
  const base::Time limit = base::Time::Now() - base::Days(1);
  base::DirectoryReader names(parent, ".", /*follows_link=*/false);
  if (!names.IsValid()) return;
  while (const char* name = names.Next()) {
    if (!base::StartsWith(name, kWorkshopPrefix)) continue;
    const base::File workshop = OpenWorkshop(parent, name);
    base::File::Info info;
    if (workshop.IsValid() && workshop.GetInfo(&info) && info.last_modified < limit)
      DeleteWorkshop(parent, name, workshop);
  }
}

}  // namespace

StagedBundle::~StagedBundle() {
  if (workshop_.IsValid())
    DeleteWorkshop(parent_.GetPlatformFile(), workshop_name_.c_str(), workshop_);
}

bool StagedBundle::CopyFrom(const base::FilePath& source, const base::FilePath& destination,
                            bool world_readable) {
  CHECK(!parent_.IsValid());
  errno = 0;  // Not every failure below sets it.
  name_ = destination.BaseName().value();
  parent_ = base::File(open(destination.DirName().value().c_str(), kOpenDirectory));
  const base::ScopedFD from(
      open(source.StripTrailingSeparators().value().c_str(), kOpenDirectory | O_NOFOLLOW));
  is_copied_ = parent_.IsValid() && from.is_valid() && MakeWorkshop() &&
               CopyDirAt(from.get(), workshop_.GetPlatformFile(), kCopyName, world_readable);
  if (!is_copied_) {
    failure_ = errno;
    PLOG(ERROR) << "Cannot copy " << source << " beside " << destination;
  }
  return is_copied_;
}

bool StagedBundle::MakeWorkshop() {
  const int parent = parent_.GetPlatformFile();
  DeleteAbandonedWorkshops(parent);
  workshop_name_ = base::StrCat({kWorkshopPrefix, base::NumberToString(base::RandUint64())});
  if (mkdirat(parent, workshop_name_.c_str(), 0700) != 0) return false;
  workshop_ = OpenWorkshop(parent, workshop_name_.c_str());
  return workshop_.IsValid();
}

base::FilePath StagedBundle::path() const {
  CHECK(is_copied_);
  return base::FilePath("/proc/thread-self/fd")
      .Append(base::NumberToString(workshop_.GetPlatformFile()))
      .Append(kCopyName);
}

bool StagedBundle::PutInPlace() {
  CHECK(is_copied_);
  is_copied_ = false;
  const int parent = parent_.GetPlatformFile();
  struct stat old;
  const bool has_old = fstatat(parent, name_.c_str(), &old, AT_SYMLINK_NOFOLLOW) == 0;
  if (has_old && !S_ISDIR(old.st_mode)) {
    failure_ = ENOTDIR;
    LOG(ERROR) << name_ << " is no directory";
    return false;
  }
  if (renameat2(workshop_.GetPlatformFile(), kCopyName, parent, name_.c_str(),
                has_old ? RENAME_EXCHANGE : 0) != 0) {
    failure_ = errno;
    PLOG(ERROR) << "Cannot put " << name_ << " in place";
    return false;
  }
  if (!parent_.Flush()) {
    // After a power failure the name may lead to the old bundle again, so that must stay for now.
    PLOG(WARNING) << "Cannot flush the directory of " << name_;
    workshop_.Close();
  }
  return true;
}

}  // namespace updater
