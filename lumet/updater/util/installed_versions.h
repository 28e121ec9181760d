#ifndef LUMET_UPDATER_UTIL_INSTALLED_VERSIONS_H_
#define LUMET_UPDATER_UTIL_INSTALLED_VERSIONS_H_

#include "base/files/file_path.h"
#include "base/values/version.h"
#include "lumet/updater/util/scope.h"

// Questions about the versions of the updater on this machine. They block.
namespace updater {

// Whether `version` or a newer one lies beside this one, with its program and its launcher.
bool IsInstalledBesides(UpdaterScope scope, const base::Version& version);

// Whether the bundle is an updater of ours, and as it was signed. Otherwise the reason is logged.
bool VerifyUpdaterSignature(const base::FilePath& bundle);

// What `TestUpdater` answers if a library is missing, as it may be for an old version after an
// upgrade of the distribution.
inline constexpr int kCannotBeLoaded = 127;

// Have the program only show that it can be started. They answer its exit code, or -1 if it
// couldn't be run or didn't end within ten seconds.
int TestLauncher(const base::FilePath& launcher);
int TestUpdater(UpdaterScope scope, const base::FilePath& program);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_INSTALLED_VERSIONS_H_
