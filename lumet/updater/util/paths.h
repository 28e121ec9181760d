#ifndef LUMET_UPDATER_UTIL_PATHS_H_
#define LUMET_UPDATER_UTIL_PATHS_H_

#include <optional>
#include <vector>

#include "base/files/file_path.h"
#include "lumet/updater/util/scope.h"

// Where the updater of a scope lives. All versions share the install directory, with its log,
// event history and settings; each has its own directory in it:
//
//   ~/Library/Application Support/Tarvel/TarvelBrowserUpdater         of the User scope
//   /Library/Application Support/Tarvel/TarvelBrowserUpdater          of the System scope
//     1.2.3.4/TarvelBrowserUpdater.app/Contents/MacOS/TarvelBrowserUpdater
//
// There is no path when the user has no home. Whether anything is there is not checked.
namespace updater {

// Locks, ports and temporary files are named after it.
inline constexpr char kUpdaterBundleId[] = "com.tarvel.BrowserUpdater";

// In the install directory, and the first also in each version's own. See state/prefs.h.
inline constexpr char kPrefsFileName[] = "prefs.json";
inline constexpr char kPrefsCopyName[] = "prefs.copy";

std::optional<base::FilePath> GetLibraryDirectory(UpdaterScope scope);
std::optional<base::FilePath> GetInstallDirectory(UpdaterScope scope);
std::optional<base::FilePath> GetCrashReportDirectory(UpdaterScope scope);

// Where processes lock files to take turns, and a folder in there for app_lock.h. Those of the
// System scope lie beside the names of ports, and not below "/Library", where whole trees get a new
// owner or come back from a copy: others could then hold the locks, or their holders lose them.
std::optional<base::FilePath> GetLocksDirectory(UpdaterScope scope);
std::optional<base::FilePath> GetAppLocksDirectory(UpdaterScope scope);

// Make a directory with everything above it where that is missing: one of the System scope readable
// for all users, one of a user for nobody else.
bool CreateDirectoryForScope(UpdaterScope scope, const base::FilePath& directory);
bool CreateInstallDirectory(UpdaterScope scope);

// These are of this build's version.
std::optional<base::FilePath> GetVersionedInstallDirectory(UpdaterScope scope);
std::optional<base::FilePath> GetUpdaterAppBundlePath(UpdaterScope scope);
std::optional<base::FilePath> GetUpdaterExecutablePath(UpdaterScope scope);
std::optional<base::FilePath> GetLauncherPath(UpdaterScope scope);

// The link "Current", which leads to the directory of the version that serves, and paths through
// it.
std::optional<base::FilePath> GetCurrentLinkPath(UpdaterScope scope);
std::optional<base::FilePath> GetCurrentAppBundlePath(UpdaterScope scope);
std::optional<base::FilePath> GetCurrentLauncherPath(UpdaterScope scope);

// Where the program and its launcher lie in the directory of any version.
base::FilePath GetExecutableRelativePath();
base::FilePath GetLauncherRelativePath();

// The directories of all other versions that are in the install directory, in no particular order,
// and where their programs should be. These block.
std::vector<base::FilePath> GetOtherVersionDirectories(UpdaterScope scope);
std::vector<base::FilePath> GetVersionExecutablePaths(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_PATHS_H_
