#ifndef LUMET_UPDATER_SETUP_SETUP_H_
#define LUMET_UPDATER_SETUP_SETUP_H_

#include <string>
#include <string_view>
#include <vector>

#include "base/functional/callback.h"
#include "base/values/version.h"
#include "lumet/updater/util/scope.h"

// Installs, repairs and removes the updater itself.
//
// The install directory contains a directory for each version, and the symbolic link "Current",
// which leads to the active version. An hourly job wakes all versions.
//
// A version goes through these steps:
//
//   InstallCandidate       Copies the version's bundle beside the other versions, and installs the
//                          hourly job.
//   NewCurrent             Makes the version the active one, from which clients start the updater.
//                          That happens once it has qualified, or if there is no other version.
//   UninstallThisVersion   Deletes the version after a newer one has become active.
//
// When there is nothing left to update, the active version removes the whole updater. It calls
// `StopWakeJob`, `Uninstall` and `RemoveWakeJob`, in this order.
//
// Administrators and other programs can damage an installation:
//
//   ReclaimFolders,        Undo what other users may have done who could write to the
//   ReclaimVersions        installation for a while. Each process of the machine's updater calls
//                          both when it starts.
//   RepairVersion,         Restore what is missing or can't be used any more.
//   RepairWakeJob
//   InstallAfresh,         Put this version in the place of whatever is there. A recovery calls
//   RemoveAllElse          both, in this order.
//
// If the process is killed at any moment, each version's bundle is still complete or missing, and
// "Current" leads to the old or to the new version. All functions can be called again after that.
//
// The caller must have checked that its user fits the scope, and must hold the locks that keep
// other processes from changing the installation. Functions that return an int return 0 or an exit
// code of the updater. All functions except `InstallCandidate` block.
namespace updater {

enum SetupError : int {
  kErrorFailedToDeleteFolder = 16,
  kErrorFailedToRemoveWakeJob = 23,
  kErrorFailedToCopyBundle = 101,
  kErrorFailedToPrepareBundle = 102,
  kErrorFailedToCreateWakeJob = 103,
  kErrorFailedToLinkCurrent = 104,
};

// Copies the bundle from which this process runs to this version's directory, and installs the
// hourly job. Doesn't copy the bundle if the process already runs from that directory and the
// bundle can be used as it is.
//
// In the System scope, everybody can read the copy, and its launcher is set-user-id root. The
// function fails if the bundle isn't signed by the updater's maker.
int DoSetup(UpdaterScope scope);

// Calls `DoSetup` on the thread pool, and then `callback` on the calling sequence, with the result.
void InstallCandidate(UpdaterScope scope, base::OnceCallback<void(int)> callback);

// Replaces each installed bundle that users other than root may have changed, or still can, for
// example after a "chown -R". The new bundle is a copy of the old one that belongs to root. If the
// old bundle's signature isn't valid, the version is deleted instead, and the log says so. Does
// nothing in the User scope.
//
// Each process of the machine's updater has to call this after `ReclaimFolders`, and before it runs
// an installed program. It must not go on after an error:
// - kErrorFailedToCopyBundle: There is no room for a copy, or others can still change it, since
//   they own a folder above it.
// - kErrorFailedToDeleteFolder: A version with an invalid signature can't be deleted.
//
// This process's own bundle may be replaced as well. Then the program from which the process was
// started doesn't exist any more.
int ReclaimVersions(UpdaterScope scope);

// Repairs an installed version, which may be another one than this process's. In the System scope,
// replaces its bundle by a copy with a set-user-id launcher if the launcher isn't set-user-id any
// more. That happens if somebody changes the modes or owners of everything in "/Library", or
// restores it from a backup. Then ordinary users couldn't start the machine's updater. Fails with
// kErrorFailedToPrepareBundle if the bundle's signature isn't valid.
//
// Also restores the link "Current" if it is missing.
int RepairVersion(UpdaterScope scope, const base::Version& version);

// Returns the command that the hourly job runs. It wakes all installed versions by running the
// first one that works. In the System scope, it first runs the repair program, a copy of the
// updater's program below /var/lib that belongs to root. That makes sure that the job runs nothing
// that other users have changed.
//
// In the User scope, the user must have a home directory.
std::vector<std::string> WakeJobCommand(UpdaterScope scope);

// Installs the hourly job again if its files are missing or don't fit this machine and this
// installation: a home directory can be moved or emptied, and a disk can be copied to another
// machine. A job that somebody has disabled stays disabled. In the System scope, also replaces the
// repair program if it isn't a copy of the running program. Returns 0 or an exit code.
//
// Called for the active version. The caller must hold the global prefs or the setup lock. Otherwise
// the updater could be uninstalled at the same time, and the job would be left behind.
int RepairWakeJob(UpdaterScope scope);

// Makes the link "Current" lead to the directory of a version. Fails if the version's program isn't
// there.
int NewCurrent(UpdaterScope scope, const base::Version& version);

// Delete the directory of this process's version. A missing directory counts as deleted.
bool DeleteVersionedInstallDirectory(UpdaterScope scope);
int UninstallThisVersion(UpdaterScope scope);

// Deletes the directories of all other versions that haven't done so themselves. Returns false if
// one of them can't be deleted.
bool DeleteOtherVersions(UpdaterScope scope);

// Stops the hourly job. Has to be called before a version is deleted. Otherwise the job would try
// to run a program that doesn't exist any more.
int StopWakeJob(UpdaterScope scope);

// Deletes the hourly job. Has to be called last: if the job has started this process, systemd may
// kill it now.
int RemoveWakeJob(UpdaterScope scope);

// Deletes this version, the legacy updater's substitutes (legacy/shims.h), and the install
// directory with everything in it. Goes on after a failure. The result is that of the first step.
int Uninstall(UpdaterScope scope);

// Installs this version and makes it the active one, as `DoSetup` and `NewCurrent` do. If the
// install directory or this version's directory is a symbolic link, or belongs to another user, the
// whole install directory is replaced by a new one, which gets a copy of the file `kept_name`. In
// all other cases, and after a failure, everything else stays as it was.
int InstallAfresh(UpdaterScope scope, std::string_view kept_name);

// Deletes the legacy updater's substitutes (legacy/shims.h) and everything in the install directory
// except this version's bundle, "Current", the application locks and the file `kept_name`. Logs
// what can't be deleted.
void RemoveAllElse(UpdaterScope scope, std::string_view kept_name);

}  // namespace updater

#endif  // LUMET_UPDATER_SETUP_SETUP_H_
