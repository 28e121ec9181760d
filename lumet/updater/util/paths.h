#ifndef LUMET_UPDATER_UTIL_PATHS_H_
#define LUMET_UPDATER_UTIL_PATHS_H_

#include <optional>
#include <vector>

#include "base/files/file_path.h"
#include "lumet/updater/util/scope.h"

// The paths of the updater's files in each scope. All versions of the updater share the install
// directory, which contains their log, event history and prefs. Each version also has a directory
// of its own in there:
//
//   ~/Library/Application Support/Tarvel/TarvelBrowserUpdater    install directory, User scope
//   /Library/Application Support/Tarvel/TarvelBrowserUpdater     install directory, System scope
//     1.2.3.4/                                                   the directory of version 1.2.3.4
//       TarvelBrowserUpdater.app/Contents/MacOS/TarvelBrowserUpdater
//
// The functions return std::nullopt if the user has no home directory. They don't check whether the
// path exists.
namespace updater {

// The names of locks, named ports and temporary files begin with this text.
inline constexpr char kUpdaterBundleId[] = "com.tarvel.BrowserUpdater";

// The names of the files with the updater's prefs, which state/prefs.h describes. The install
// directory has both files. The directory of each version has only a "prefs.json".
inline constexpr char kPrefsFileName[] = "prefs.json";
inline constexpr char kPrefsCopyName[] = "prefs.copy";

std::optional<base::FilePath> GetLibraryDirectory(UpdaterScope scope);
std::optional<base::FilePath> GetInstallDirectory(UpdaterScope scope);
std::optional<base::FilePath> GetCrashReportDirectory(UpdaterScope scope);

// The folder for lock files, and the folder within it for application locks (see
// installer/app_lock.h). In the System scope they are in "/run" and not in "/Library":
// administrators sometimes change the owner of everything in "/Library", or restore it from a
// backup. Another user could then take the locks, or a process would hold a lock on a file that has
// been replaced.
std::optional<base::FilePath> GetLocksDirectory(UpdaterScope scope);
std::optional<base::FilePath> GetAppLocksDirectory(UpdaterScope scope);

// These functions create a directory and its missing parents. In the System scope all users may
// read the new directories, in the User scope only their owner may.
bool CreateDirectoryForScope(UpdaterScope scope, const base::FilePath& directory);
bool CreateInstallDirectory(UpdaterScope scope);

// The paths of the running version.
std::optional<base::FilePath> GetVersionedInstallDirectory(UpdaterScope scope);
std::optional<base::FilePath> GetUpdaterAppBundlePath(UpdaterScope scope);
std::optional<base::FilePath> GetUpdaterExecutablePath(UpdaterScope scope);
std::optional<base::FilePath> GetLauncherPath(UpdaterScope scope);

// The symbolic link "Current", which points to the directory of the active version, and the paths
// of that version's bundle and launcher through this link.
std::optional<base::FilePath> GetCurrentLinkPath(UpdaterScope scope);
std::optional<base::FilePath> GetCurrentAppBundlePath(UpdaterScope scope);
std::optional<base::FilePath> GetCurrentLauncherPath(UpdaterScope scope);

// The paths of the updater program and its launcher, relative to the directory of a version.
base::FilePath GetExecutableRelativePath();
base::FilePath GetLauncherRelativePath();

// Returns the directories of all versions except the running one, in no particular order. Blocks.
std::vector<base::FilePath> GetOtherVersionDirectories(UpdaterScope scope);
// Returns the paths of the programs of all versions except the running one. The programs themselves
// may be missing. Blocks.
std::vector<base::FilePath> GetVersionExecutablePaths(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_PATHS_H_
