#include "base/files/places.h"

#include <errno.h>
#include <pwd.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string_view>
#include <vector>

#include "base/files/file_util.h"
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

// Empty when the user database names none.
FilePath RegisteredHome() {
  std::vector<char> buffer(1024);
  passwd entry;
  passwd* found = nullptr;
  while (getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found) == ERANGE)
    buffer.resize(buffer.size() * 2);
  const std::string_view home = found ? found->pw_dir : "";
  return home.starts_with('/') ? MachineRoot().Append(home.substr(1)) : FilePath();
}

// Empty when there can be none.
FilePath PrivateTempDir() {
  const bool is_root = geteuid() == 0;
  const FilePath caches = is_root ? GetLocalDirectory(StandardDirectory::kCaches)
                                  : GetUserDirectory(StandardDirectory::kCaches);
  const bool has_caches = is_root ? CreateReadableDirectory(caches) : CreateDirectory(caches);
  if (caches.empty() || !has_caches) return FilePath();
  const FilePath directory = caches.Append("com.tarvel.TemporaryItems");
  if (mkdir(directory.value().c_str(), 0700) != 0 && errno != EEXIST) return FilePath();
  return IsPrivateDirectory(directory) ? directory : FilePath();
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
