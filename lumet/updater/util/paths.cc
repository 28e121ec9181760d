/*
 * Derives the updater's paths by appending fixed names to a few base directories. Nearly all of
 * them start at `GetInstallDirectory`; the running version's paths add its version number, and
 * those of the active version go through the "Current" link. A missing home directory travels
 * through the whole chain as std::nullopt, so callers check only the final result. Apart from the
 * two functions that create directories and the two that list versions, nothing here touches the
 * updater's files.
 */
#include "lumet/updater/util/paths.h"

#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/values/version.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

constexpr char kCompany[] = "Tarvel";
constexpr char kProduct[] = "TarvelBrowserUpdater";
constexpr char kBundle[] = "TarvelBrowserUpdater.app";

// Passes std::nullopt through, which lets the functions below nest calls without checking each
// step.
std::optional<base::FilePath> Below(const std::optional<base::FilePath>& directory,
                                    std::string_view relative) {
  if (!directory) return std::nullopt;
  return directory->Append(relative);
}

std::optional<base::FilePath> GetStandardDirectory(UpdaterScope scope,
                                                   base::StandardDirectory which) {
  const base::FilePath directory = scope == UpdaterScope::kSystem ? base::GetLocalDirectory(which)
                                                                  : base::GetUserDirectory(which);
  // Converts the empty path that stands for a missing directory. Appending to it would give a
  // relative path, which would depend on the current directory.
  if (directory.empty()) return std::nullopt;
  return directory;
}

}  // namespace

std::optional<base::FilePath> GetLibraryDirectory(UpdaterScope scope) {
  return GetStandardDirectory(scope, base::StandardDirectory::kLibrary);
}

std::optional<base::FilePath> GetInstallDirectory(UpdaterScope scope) {
  const auto support = GetStandardDirectory(scope, base::StandardDirectory::kApplicationSupport);
  return Below(Below(support, kCompany), kProduct);
}

std::optional<base::FilePath> GetCrashReportDirectory(UpdaterScope scope) {
  return Below(GetInstallDirectory(scope), "crash_reports");
}

std::optional<base::FilePath> GetLocksDirectory(UpdaterScope scope) {
  // In the User scope the lock files lie directly in the install directory. The System path
  // doesn't depend on it and always has a value.
  if (scope == UpdaterScope::kUser) return GetInstallDirectory(scope);
  return base::GetMachineRoot().Append("run/tarvel/updater");
}

std::optional<base::FilePath> GetAppLocksDirectory(UpdaterScope scope) {
  return Below(GetLocksDirectory(scope), "app_locks");
}

bool CreateDirectoryForScope(UpdaterScope scope, const base::FilePath& directory) {
  // The install directory and its parents may not exist yet, so the scope decides here who can
  // read them.
  return scope == UpdaterScope::kSystem ? base::CreateReadableDirectory(directory)
                                        : base::CreateDirectory(directory);
}

bool CreateInstallDirectory(UpdaterScope scope) {
  const std::optional<base::FilePath> directory = GetInstallDirectory(scope);
  return directory && CreateDirectoryForScope(scope, *directory);
}

std::optional<base::FilePath> GetVersionedInstallDirectory(UpdaterScope scope) {
  // `SetUpdaterVersionForTests` can replace this version, and then all paths of the running
  // version follow it.
  return Below(GetInstallDirectory(scope), GetUpdaterVersion());
}

std::optional<base::FilePath> GetUpdaterAppBundlePath(UpdaterScope scope) {
  return Below(GetVersionedInstallDirectory(scope), kBundle);
}

std::optional<base::FilePath> GetUpdaterExecutablePath(UpdaterScope scope) {
  return Below(GetVersionedInstallDirectory(scope), GetExecutableRelativePath().value());
}

std::optional<base::FilePath> GetLauncherPath(UpdaterScope scope) {
  return Below(GetVersionedInstallDirectory(scope), GetLauncherRelativePath().value());
}

std::optional<base::FilePath> GetCurrentLinkPath(UpdaterScope scope) {
  return Below(GetInstallDirectory(scope), "Current");
}

std::optional<base::FilePath> GetCurrentAppBundlePath(UpdaterScope scope) {
  // The link is only named here, not resolved. The same path therefore leads to another version
  // once "Current" points elsewhere.
  return Below(GetCurrentLinkPath(scope), kBundle);
}

std::optional<base::FilePath> GetCurrentLauncherPath(UpdaterScope scope) {
  return Below(GetCurrentLinkPath(scope), GetLauncherRelativePath().value());
}

base::FilePath GetExecutableRelativePath() {
  // Relative, so that it can be appended to any version's directory, as
  // `GetVersionExecutablePaths` and `IsInstalledBesides` do. The result is
  // "TarvelBrowserUpdater.app/Contents/MacOS/TarvelBrowserUpdater".
  return base::FilePath(kBundle).Append("Contents/MacOS").Append(kProduct);
}

base::FilePath GetLauncherRelativePath() {
  return base::FilePath(kBundle).Append("Contents/Helpers/launcher");
}

std::vector<base::FilePath> GetOtherVersionDirectories(UpdaterScope scope) {
  const std::optional<base::FilePath> install_directory = GetInstallDirectory(scope);
  if (!install_directory) {
    LOG(ERROR) << "GetVersionExecutablePaths: failed to get the updater install directory.";
    return {};
  }
  std::vector<base::FilePath> directories;
  base::FileEnumerator(*install_directory, /*recursive=*/false, base::FileEnumerator::DIRECTORIES)
      .ForEach([&](const base::FilePath& directory) {
        const std::string name = directory.BaseName().value();
        // The install directory also holds folders such as "crash_reports". Their names aren't
        // version numbers, so they are left out, as is the running version.
        if (name != GetUpdaterVersion() && base::Version(name).IsValid())
          directories.push_back(directory);
      });
  return directories;
}

std::vector<base::FilePath> GetVersionExecutablePaths(UpdaterScope scope) {
  std::vector<base::FilePath> paths = GetOtherVersionDirectories(scope);
  // Turns each directory into its program's path in place, so the list keeps its length and order.
  for (base::FilePath& path : paths) {
    path = path.Append(GetExecutableRelativePath());
    VLOG(1) << "GetVersionExecutablePaths : added to version_executable_paths: " << path;
  }
  return paths;
}

}  // namespace updater
