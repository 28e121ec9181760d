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
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "crypto/secure_hash.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

constexpr char kForScripts[] = ".scripts";
constexpr long kLongestLock = 30 * 60;  // Seconds.

base::ScopedFD OpenFolder(UpdaterScope scope) {
  const std::optional<base::FilePath> folder = GetAppLocksDirectory(scope);
  if (!folder || !CreateDirectoryForScope(scope, *folder)) return {};
  return base::ScopedFD(
      open(folder->value().c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

// Applications that differ in more than their case have different names, whatever their ids.
std::string NameFor(std::string_view app_id) {
  return base::HexEncodeLower(crypto::Sha256Hash(base::AsByteSpan(base::ToLowerASCII(app_id))));
}

bool IsNamed(const base::ScopedFD& folder, const std::string& name, int file) {
  struct stat opened, named;
  return fstat(file, &opened) == 0 &&
         fstatat(folder.get(), name.c_str(), &named, AT_SYMLINK_NOFOLLOW) == 0 &&
         opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

// Seconds of this machine's life, which neither a sleep nor a change of the clock adds to.
time_t TimeAwake() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec;
}

// The file keeps both times, since another machine with the same home knows only the usual one.
void SetStartTime(const base::ScopedFD& file) {
  const timespec times[] = {{TimeAwake(), 0}, {0, UTIME_NOW}};
  futimens(file.get(), times);
}

bool IsTooOld(const base::ScopedFD& file) {
  struct stat info;
  return fstat(file.get(), &info) == 0 && labs(TimeAwake() - info.st_atime) > kLongestLock &&
         labs(time(nullptr) - info.st_mtime) > kLongestLock;
}

// Nothing, with the reason in errno, if there is no lock to be had. An invalid file is somebody
// else's turn.
std::optional<base::ScopedFD> LockFile(const base::ScopedFD& folder, const std::string& name) {
  // Other users' programs that root's installer starts could keep the file young by writing. On a
  // network's disk, where users have their homes, only who can write gets the lock.
  const int access = geteuid() == 0 ? O_RDONLY : O_RDWR;
  for (;;) {
    // Everybody who can open a file can lock it.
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
      // Its time begins now, also if a killed server has left it.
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

// What the installer has left running may have less rights by now, and could lock the file again.
// So the next turn gets another one.
AppLock::~AppLock() {
  if (!file_.is_valid()) return;
  if (IsNamed(folder_, name_, file_.get())) unlinkat(folder_.get(), name_.c_str(), 0);
  flock(file_.get(), LOCK_UN);
}

}  // namespace updater
