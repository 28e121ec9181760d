#include "lumet/updater/installer/app_lock.h"

#include <errno.h>
#include <fcntl.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <optional>
#include <string>
#include <utility>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "crypto/secure_hash.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

constexpr char kForScripts[] = ".scripts";
constexpr long kLongestLock = 30 * 60;  // In seconds.

// Opens the folder for lock files, and creates it if it doesn't exist.
//
// In the User scope, it lies in the install directory. This function doesn't create that directory:
// if it is missing, the updater may just have been uninstalled. In the System scope, the folder
// lies in "/run", which is empty after each start of the machine. So the folders above it are
// created, too.
base::ScopedFD OpenFolder(UpdaterScope scope) {
  const std::optional<base::FilePath> folder = GetAppLocksDirectory(scope);
  if (!folder) return {};
  if (scope == UpdaterScope::kSystem) {
    base::CreateReadableDirectory(*folder);
  } else {
    mkdir(folder->value().c_str(), 0700);
  }
  return base::ScopedFD(
      open(folder->value().c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

// Returns the name of the application's first lock file. `AppLock::TryLock` appends `kForScripts`
// for the name of the second one. The name is a hash, because an application's ID can contain
// characters that a file name can't. IDs that differ only in upper and lower case get the same
// name.
std::string NameFor(std::string_view app_id) {
  return base::HexEncodeLower(crypto::Sha256Hash(base::AsByteSpan(base::ToLowerASCII(app_id))));
}

bool IsNamed(const base::ScopedFD& folder, const std::string& name, int file) {
  struct stat opened, named;
  return fstat(file, &opened) == 0 &&
         fstatat(folder.get(), name.c_str(), &named, AT_SYMLINK_NOFOLLOW) == 0 &&
         opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

// Returns for how many seconds this machine has been running. The time doesn't include periods of
// sleep, and isn't affected when the clock is set.
time_t TimeAwake() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec;
}

// Records when the lock was taken. Sets the file's access time to `TimeAwake()`, and its
// modification time to the wall-clock time. `IsTooOld` compares both: `TimeAwake()` alone isn't
// enough if several machines share a home directory, because it differs between machines.
void SetStartTime(const base::ScopedFD& file) {
  const timespec times[] = {{TimeAwake(), 0}, {0, UTIME_NOW}};
  futimens(file.get(), times);
}

bool IsTooOld(const base::ScopedFD& file) {
  struct stat info;
  return fstat(file.get(), &info) == 0 && labs(TimeAwake() - info.st_atime) > kLongestLock &&
         labs(time(nullptr) - info.st_mtime) > kLongestLock;
}

// Returns the locked file, or an invalid descriptor if another process has locked it. Returns
// std::nullopt, with the reason in errno, if the file can't be created or locked at all.
std::optional<base::ScopedFD> LockFile(const base::ScopedFD& folder, const std::string& name) {
  // Programs of other users can inherit the file's descriptor from root's installer. So root opens
  // the file for reading only. Otherwise such a program could write to the file again and again,
  // which updates its modification time, and the lock would never become too old.
  //
  // Other users open the file for writing, since their home directories may be on a network file
  // system, where an exclusive lock needs a writable descriptor.
  const int access = geteuid() == 0 ? O_RDONLY : O_RDWR;
  for (;;) {
    // Other users must not be able to open the file (mode 0600), since every process that can open
    // a file can also lock it.
    base::ScopedFD file(openat(folder.get(), name.c_str(),
                               access | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600));
    if (!file.is_valid()) return std::nullopt;
    const bool is_free = flock(file.get(), LOCK_EX | LOCK_NB) == 0;
    if (!is_free && errno != EWOULDBLOCK) return std::nullopt;
    if (!is_free && IsTooOld(file)) {
      if (unlinkat(folder.get(), name.c_str(), 0) != 0 && errno != ENOENT) return std::nullopt;
    } else if (!is_free) {
      return base::ScopedFD();
    } else if (IsNamed(folder, name, file.get())) {
      // The file can have old timestamps: a killed background process may have left it behind.
      SetStartTime(file);
      return file;
    }
  }
}

}  // namespace

std::unique_ptr<AppLock> AppLock::TryTake(UpdaterScope scope, std::string_view app_id) {
  std::unique_ptr<AppLock> lock = TryLock(scope, app_id, "");
  if (lock) lock->for_scripts_ = TryLock(scope, app_id, kForScripts);
  return lock && lock->for_scripts_ ? std::move(lock) : nullptr;
}

std::unique_ptr<AppLock> AppLock::TryLock(UpdaterScope scope, std::string_view app_id,
                                          const char* purpose) {
  base::ScopedFD folder = OpenFolder(scope);
  std::string name = NameFor(app_id) + purpose;
  std::optional<base::ScopedFD> file;
  if (folder.is_valid()) file = LockFile(folder, name);
  if (file && !file->is_valid()) return nullptr;
  PLOG_IF(ERROR, !file && base::IsWithinLogLimit())
      << "Nothing keeps other installers away from " << app_id;
  return std::unique_ptr<AppLock>(
      new AppLock(std::move(folder), std::move(name), file ? std::move(*file) : base::ScopedFD()));
}

bool AppLock::IsInherited(UpdaterScope scope, std::string_view app_id) {
  return IsNamed(OpenFolder(scope), NameFor(app_id) + kForScripts, kDescriptorInScripts);
}

AppLock::AppLock(base::ScopedFD folder, std::string name, base::ScopedFD file)
    : folder_(std::move(folder)), name_(std::move(name)), file_(std::move(file)) {}

// Deletes the lock file before unlocking it, so that the next installer creates a new file. The
// installer may have left a process running that has inherited a descriptor of the old file, and
// that runs as an untrusted user. This process can lock the old file again, but no installer waits
// for the old file any more.
AppLock::~AppLock() {
  if (!file_.is_valid()) return;
  if (IsNamed(folder_, name_, file_.get())) unlinkat(folder_.get(), name_.c_str(), 0);
  flock(file_.get(), LOCK_UN);
}

}  // namespace updater
