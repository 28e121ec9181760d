#ifndef LUMET_UPDATER_SETUP_SETUP_H_
#define LUMET_UPDATER_SETUP_SETUP_H_

#include <string>
#include <string_view>
#include <vector>

#include "base/functional/callback.h"
#include "base/values/version.h"
#include "lumet/updater/util/scope.h"

// How the updater comes onto a machine and leaves it. A version goes through these steps:
//
//   InstallCandidate       its bundle lies beside the other versions, and is woken every hour
//   NewCurrent             it has qualified or is the first: clients start it from now on
//   UninstallThisVersion   a newer one has taken over
//   StopWakeJob, Uninstall
//   and then RemoveWakeJob nothing is left to update
//
//   InstallAfresh and then
//   RemoveAllElse          a recovery puts it in the place of whatever was there
//
// The process may be killed at any moment: a version's bundle is there whole or not at all,
// "Current" is the old version or the new one, and every step can be repeated. The caller holds the
// locks, and has checked that its user fits the scope. The results are exit codes, 0 for success.
// Everything but `InstallCandidate` blocks.
namespace updater {

enum SetupError : int {
  kErrorFailedToDeleteFolder = 16,
  kErrorFailedToRemoveWakeJob = 23,
  kErrorFailedToCopyBundle = 101,
  kErrorFailedToPrepareBundle = 102,
  kErrorFailedToCreateWakeJob = 103,
  kErrorFailedToLinkCurrent = 104,
};

// Copies the bundle from which this process runs into this version's directory, unless it runs from
// there and can go on doing so, and installs the wake job. In the System scope everybody can read
// the copy, its launcher is set-user-id, and only what our maker has signed is installed.
int DoSetup(UpdaterScope scope);

// The same on the thread pool. `callback` runs on the calling sequence.
void InstallCandidate(UpdaterScope scope, base::OnceCallback<void(int)> callback);

// In the System scope, has a new copy take the place of each installed bundle that others than root
// can write to, as after a "chown -R": they may have changed it, or can at any time. If it isn't as
// our maker has signed it, the version is deleted instead, and the log says so.
//
// Whichever process begins with `ReclaimFolders` calls this before it runs anything that is
// installed. It must not go on if there is no room for the copy, or if that is theirs again because
// they own the way there as well (kErrorFailedToCopyBundle). Its own bundle may be among those
// replaced, and then its program is gone.
int ReclaimVersions(UpdaterScope scope);

// Whoever changes all modes or owners below "/Library", or has it back from a copy, takes the
// machine's updater away from its users: the launcher loses its special bit. If that has happened
// to this version, which may be another than this process's own, a new copy of its bundle takes its
// place, unless it isn't as our maker has signed it (kErrorFailedToPrepareBundle). A lost link
// "Current" leads there again.
int RepairVersion(UpdaterScope scope, const base::Version& version);

// What the wake job runs: the first version that works wakes them all. For the machine, a copy of
// the program that the job has below /var/lib first gives everything back to root, so that nothing
// runs that somebody else has changed. The scope's user has a home.
std::vector<std::string> WakeJobCommand(UpdaterScope scope);

// Installs the wake job again if its files are gone, name another place or come from another
// machine: a home can be moved or cleared out, and a disk copied. One that somebody has disabled
// stays so. Answers an error, or 0. For the active version, with the global prefs or the setup
// lock: an uninstall that runs meanwhile would leave the job behind.
int RepairWakeJob(UpdaterScope scope);

// Points the link "Current" at the directory of a version. Fails if its program isn't there.
int NewCurrent(UpdaterScope scope, const base::Version& version);

// Delete this version's directory. One that isn't there counts as deleted.
bool DeleteVersionedInstallDirectory(UpdaterScope scope);
int UninstallThisVersion(UpdaterScope scope);

// For those that didn't do that themselves. False if one stays.
bool DeleteOtherVersions(UpdaterScope scope);

// Comes before any version goes: the job would go on to run a program that isn't there.
int StopWakeJob(UpdaterScope scope);

// Comes last, because systemd may then kill this process: the wake job may have started it.
int RemoveWakeJob(UpdaterScope scope);

// Removes this version, the legacy shims and the install directory with all that is in it. Every
// step is tried, but only the first counts.
int Uninstall(UpdaterScope scope);

// `DoSetup` and `NewCurrent`, also where the install directory or this version's is a link or
// somebody else's: then a new install directory, with a copy of the file `kept_name`, takes the
// place of the old one. Otherwise, and after a failure, all else stays as it was.
int InstallAfresh(UpdaterScope scope, std::string_view kept_name);

// Removes the legacy shims, and all that is in the install directory but this version's bundle,
// "Current", the turns of installers and the file `kept_name`. What can't be removed is logged.
void RemoveAllElse(UpdaterScope scope, std::string_view kept_name);

}  // namespace updater

#endif  // LUMET_UPDATER_SETUP_SETUP_H_
