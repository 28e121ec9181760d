#ifndef LUMET_UPDATER_UTIL_INSTALLED_VERSIONS_H_
#define LUMET_UPDATER_UTIL_INSTALLED_VERSIONS_H_

#include "base/files/file_path.h"
#include "base/values/version.h"
#include "lumet/updater/util/scope.h"

// These functions inspect the versions of the updater that are installed on this machine. They
// block.
namespace updater {

// Returns whether another installed version of the updater is at least as new as `version`. Ignores
// the running version, and versions whose program or launcher is missing.
bool IsInstalledBesides(UpdaterScope scope, const base::Version& version);

// Returns whether `bundle` contains an updater that we have signed, and hasn't been changed since.
// Logs the reason if not.
bool VerifyUpdaterSignature(const base::FilePath& bundle);

// The exit code that `TestUpdater` returns if the program doesn't work any more, for one of these
// reasons:
// - The dynamic linker doesn't find a library of the program. This happens to old versions of the
//   updater after an upgrade of the Linux distribution.
// - A signal has ended the program. This happens if its file is damaged.
inline constexpr int kCannotBeLoaded = 127;

// These functions run the program with "--test" to find out whether it can be started. They return
// the exit code, or -1 if the program couldn't be started or didn't exit within ten seconds.
int TestLauncher(const base::FilePath& launcher);
int TestUpdater(UpdaterScope scope, const base::FilePath& program);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_INSTALLED_VERSIONS_H_
