#include "lumet/updater/bundle/staging_directory.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/directory_reader.h"
#include "base/files/file.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/system/random.h"
#include "lumet/updater/bundle/tree_entry.h"

namespace updater {
namespace {

// Opens a staging directory. The owner of the parent directory may have put another directory in
// its place. So this function fails if the directory belongs to another user, or if other users can
// change it.
//
// The owner may also have mounted a file system there that never responds. So the function fails if
// the directory is a mount point, and doesn't access the mounted file system.
base::ScopedFD OpenStagingDirectory(int parent, const char* name) {
  const base::ScopedFD found(openat(parent, name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct statx info;
  if (!found.is_valid() || statx(found.get(), "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC,
                                 STATX_MODE | STATX_UID, &info) != 0) {
    return {};
  }
  errno = EPERM;
  if ((info.stx_attributes & STATX_ATTR_MOUNT_ROOT) || (info.stx_mode & 022) ||
      info.stx_uid != geteuid()) {
    return {};
  }
  return base::ScopedFD(openat(found.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

// Returns whether the bundle is missing, or has the mode of a bundle that is partly deleted.
bool IsMissing(int parent, const char* bundle) {
  struct stat info;
  if (fstatat(parent, bundle, &info, AT_SYMLINK_NOFOLLOW) != 0) return errno == ENOENT;
  return info.st_mode == (S_IFDIR | kModeOfPartlyDeleted);
}

}  // namespace

base::ScopedFD MakeStagingDirectory(int parent, std::string* name) {
  *name = base::StrCat({kStagingPrefix, base::NumberToString(base::RandUint64())});
  if (mkdirat(parent, name->c_str(), 0700) != 0) return {};
  base::ScopedFD staging = OpenStagingDirectory(parent, name->c_str());
  if (staging.is_valid()) TEMP_FAILURE_RETRY(flock(staging.get(), LOCK_EX));
  return staging;
}

bool DeleteStagingDirectory(int parent, const std::string& name, int staging) {
  // Deletes only entries with these two names. The owner of the parent directory may have renamed
  // another directory there, so that it looks like a staging directory. The contents of such a
  // directory must not be deleted.
  return base::DeleteRecursivelyAt(staging, kCopyName) &&
         base::DeleteRecursivelyAt(staging, kRestoreDirectory) &&
         unlinkat(parent, name.c_str(), AT_REMOVEDIR) == 0;
}

bool RestoreBundle(int parent, int staging) {
  if (!TreeEntry::Open(staging, kCopyName)) return errno == ENOENT;
  base::DirectoryReader old(staging, kRestoreDirectory, /*follows_link=*/false);
  if (!old.IsValid()) return errno == ENOENT;
  const char* const bundle = old.Next();
  if (!bundle) return errno == 0;
  return !IsMissing(parent, bundle) || (base::DeleteRecursivelyAt(parent, bundle) &&
                                        renameat(old.fd(), bundle, parent, bundle) == 0);
}

void TidyStagingDirectories(int parent) {
  const base::Time now = base::Time::Now();
  base::DirectoryReader names(parent, ".", /*follows_link=*/false);
  if (!names.IsValid()) return;
  while (const char* name = names.Next()) {
    if (!base::StartsWith(name, kStagingPrefix)) continue;
    const base::ScopedFD staging = OpenStagingDirectory(parent, name);
    base::File::Info info;
    if (staging.is_valid() && flock(staging.get(), LOCK_EX | LOCK_NB) == 0 &&
        RestoreBundle(parent, staging.get()) && info.Read(staging.get(), "") &&
        (now - info.last_modified).Magnitude() > base::Days(1))  // The clock may have been wrong.
      DeleteStagingDirectory(parent, name, staging.get());
  }
}

}  // namespace updater
