#include "base/files/places.h"

#include <errno.h>
#include <fcntl.h>
#include <pwd.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string_view>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/files/users_disks.h"
#include "platform/ports/bootstrap.h"

namespace base {
namespace {

FilePath& MachineRoot() {
  static auto& root = *new FilePath("/");
  return root;
}

std::string& BundleId() {
  static auto& id = *new std::string("org.lumora.Lumora");
  return id;
}

FilePath Below(const FilePath& root, StandardDirectory directory) {
  switch (directory) {
    case StandardDirectory::kLibrary:
      return root.Append("Library");
    case StandardDirectory::kApplicationSupport:
      return root.Append("Library/Application Support");
    case StandardDirectory::kCaches:
      return root.Append("Library/Caches");
    case StandardDirectory::kDesktop:
      return root.Append("Desktop");
  }
  NOTREACHED();
}

// Returns the home directory that the user database names for this user, or the empty path if it
// names none.
FilePath RegisteredHome() {
  std::vector<char> buffer(1024);
  passwd entry;
  passwd* found = nullptr;
  while (getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found) == ERANGE)
    buffer.resize(buffer.size() * 2);
  const std::string_view home = found ? found->pw_dir : "";
  return home.starts_with('/') ? MachineRoot().Append(home.substr(1)) : FilePath();
}

// Creates a directory that only this user can enter. If the user already has a directory there,
// changes its mode to 0700.
bool CreatePrivateDirectory(const FilePath& path) {
  const char* const name = path.value().c_str();
  if (mkdir(name, 0700) != 0 && errno != EEXIST) return false;
  const ScopedFD directory(open(name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct stat info;
  if (!directory.is_valid() || File::Fstat(directory.get(), &info) != 0) return false;
  if (info.st_uid == geteuid())
    return (info.st_mode & 0777) == 0700 || fchmod(directory.get(), 0700) == 0;
  errno = EPERM;
  return false;
}

// Returns whether something other than a directory of this user lies at `path`. Another user who
// could once write to the directory above it may have created a folder there, or mounted a FUSE
// file system. Such a file system can deny root access, so that `Fstat` fails, or claim that all of
// its files belong to root.
bool IsObstructed(const FilePath& path) {
  const ScopedFD entry(open(path.value().c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat info;
  return entry.is_valid() && (IsOnUsersDisk(entry.get()) || File::Fstat(entry.get(), &info) != 0 ||
                              !S_ISDIR(info.st_mode) || info.st_uid != geteuid());
}

// Unmounts all file systems that are mounted at `path`. Then moves what lies at `path` into a new
// directory beside it, which only this user can enter. Deletes nothing, since the files may belong
// to anybody.
bool MoveAside(const FilePath& path) {
  FilePath aside;
  if (!CreateTemporaryDirInDir(path.DirName(), path.BaseName().value() + ".", &aside)) return false;
  const std::string place = path.value(), target = aside.Append(path.BaseName().value()).value();
  // Renaming fails with EBUSY if something is mounted at `path`. Only then unmounts it: a
  // service can have a system call filter that kills each process that calls `umount2`.
  while (rename(place.c_str(), target.c_str()) != 0) {
    if (errno == EBUSY && umount2(place.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW) == 0) continue;
    const int error = errno;
    rmdir(aside.value().c_str());
    errno = error;
    return false;
  }
  LOG(WARNING) << "Moved " << path << ", which wasn't a directory of this user, to " << aside;
  return true;
}

// Returns the directory for temporary files that only this user can enter, and creates it if
// necessary. On failure, returns the empty path, with the reason in errno.
FilePath PrivateTempDir() {
  const bool is_root = geteuid() == 0;
  const FilePath caches = is_root ? GetLocalDirectory(StandardDirectory::kCaches)
                                  : GetUserDirectory(StandardDirectory::kCaches);
  errno = ENOENT;
  if (caches.empty()) return FilePath();
  const bool has_caches = is_root ? CreateReadableDirectory(caches) : CreateDirectory(caches);
  // The second name is for overlay file systems, which containers and live systems use. There,
  // another user's directory can't always be renamed. It wouldn't be safe to make root its owner:
  // the user may have opened its subdirectories, and could still create files in them.
  for (const char* const name : {"com.tarvel.TemporaryItems", "com.tarvel.TemporaryItems.2"}) {
    const FilePath directory = caches.Append(name);
    if (has_caches && (!IsObstructed(directory) || MoveAside(directory)) &&
        CreatePrivateDirectory(directory)) {
      return directory;
    }
  }
  PLOG(ERROR) << "Cannot create a folder for temporary files in " << caches;
  return FilePath();
}

}  // namespace

void SetMachineRootForTests(const FilePath& root) {
  MachineRoot() = root;
  platform::MoveNamesForTests(root.value());
}

FilePath GetMachineRoot() { return MachineRoot(); }

FilePath GetUserDirectory(StandardDirectory directory) {
  const FilePath home = RegisteredHome();
  return home.empty() ? home : Below(home, directory);
}

FilePath GetLocalDirectory(StandardDirectory directory) { return Below(MachineRoot(), directory); }

FilePath GetHomeDir() {
  FilePath home = RegisteredHome();
  if (home.empty() && !GetTempDir(&home)) home = FilePath("/tmp");
  return home;
}

bool GetTempDir(FilePath* path) {
  const char* const chosen = secure_getenv("MAC_LUMORA_TMPDIR");
  const FilePath directory = chosen && *chosen ? FilePath(chosen) : PrivateTempDir();
  if (directory.empty()) return false;
  *path = directory;
  return true;
}

bool IsPrivateDirectory(const FilePath& path) {
  struct stat info;
  return File::Lstat(path, &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == geteuid() &&
         (info.st_mode & 077) == 0;
}

const std::string& BaseBundleID() { return BundleId(); }

void SetBaseBundleID(std::string id) { BundleId() = std::move(id); }

FilePath GetExecutablePath() { return MakeAbsoluteFilePath(FilePath("/proc/self/exe")); }

FilePath MainBundlePath() {
  const FilePath directory = GetExecutablePath().DirName();
  const FilePath contents = directory.DirName();
  const FilePath bundle = contents.DirName();
  const bool is_bundle = directory.BaseName() == FilePath("MacOS") &&
                         contents.BaseName() == FilePath("Contents") &&
                         bundle.value().ends_with(".app");
  return is_bundle ? bundle : directory;
}

bool IsRunningFromBundle() {
  static const bool from_bundle = MainBundlePath().value().ends_with(".app");
  return from_bundle;
}

}  // namespace base
