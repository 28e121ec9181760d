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
// which leads to the active version. An hourly job wakes all versions: each of them starts, and
// does what is due. The active version looks for updates, a new version tests itself, and an old
// one deletes itself.
//
// A version goes through these steps:
//
//   InstallCandidate       Copies the version's bundle beside the other versions, and installs the
//                          hourly job.
//   NewCurrent             Makes the version the active one, from which clients start the updater.
//                          That happens once the version has passed its test, or if there is no
//                          other version.
//   UninstallThisVersion   Deletes the version after a newer one has become active.
//
// When there is nothing left to update, the active version removes the whole updater. It calls
// `StopWakeJob`, `Uninstall` and `RemoveWakeJob`, in this order.
//
// Administrators and other programs can damage an installation:
//
//   ReclaimFolders,        Make sure that root runs nothing that other users could have changed.
//   ReclaimVersions        Each process of the machine's updater calls both when it starts.
//   RepairVersion,         Restore what is missing or can't be used any more.
//   RepairWakeJob
//   InstallAfresh,         Install this version even if the installation is damaged, and delete
//   RemoveAllElse          everything else. A recovery calls both, in this order.
//
// If the process is killed at any moment, "Current" leads to the old or to the new version, and
// each version's bundle is complete, missing, or partly deleted. All functions can be called again
// after that.
//
// The caller must run as the right user for the scope (see `WrongUser`), and must hold the locks
// that keep other processes from changing the installation. Functions that return an int return 0
// or an exit code of the updater. All functions except `InstallCandidate` block.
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

// Calls `DoSetup` on the thread pool. Then calls `callback` with the result on the calling
// sequence.
void InstallCandidate(UpdaterScope scope, base::OnceCallback<void(int)> callback);

// Repairs each installed bundle that users other than root may have changed, or still can, for
// example after a "chown -R". If the bundle's signature isn't valid, the version is deleted, and
// the log says so. Otherwise root becomes the owner of the folders that `ReclaimFolders` has put
// into quarantine. If others may also have files of the bundle open, a copy that belongs to root
// replaces the bundle. Does nothing in the User scope.
//
// If a process was killed while it replaced a bundle, the function first finishes that replacement.
//
// Each process of the machine's updater has to call this after `ReclaimFolders`, and before it runs
// an installed program. It must not go on after an error:
// - kErrorFailedToCopyBundle: The bundle couldn't be copied, or other users can still change the
//   copy, since they own a folder above it.
// - kErrorFailedToDeleteFolder: A version with an invalid signature can't be deleted.
//
// This process's own bundle may be replaced as well. Then the program from which the process was
// started doesn't exist any more.
int ReclaimVersions(UpdaterScope scope);

// Repairs an installed version, which may be another one than this process's. Also restores the
// link "Current" if it is missing.
//
// In the System scope, the launcher has to be set-user-id root. Otherwise ordinary users can't
// start the machine's updater. The launcher can lose the set-user-id bit if somebody changes the
// modes or owners of everything in "/Library", or restores it from a backup. Then this function
// replaces the bundle by a copy whose launcher has the bit. Fails with kErrorFailedToPrepareBundle
// if the bundle's signature isn't valid.
int RepairVersion(UpdaterScope scope, const base::Version& version);

// Returns the command that the hourly job runs. It starts the first installed version that works,
// which then wakes all versions.
//
// In the System scope, the command first runs the repair program, a copy of the updater's program
// below /var/lib that belongs to root. The repair program makes sure that the job runs nothing that
// other users have changed.
//
// In the User scope, the user must have a home directory.
std::vector<std::string> WakeJobCommand(UpdaterScope scope);

// Installs the hourly job again if its files are lost or damaged, contain another command, or were
// copied from another machine. For example, somebody may have emptied or moved the home directory.
// A job that somebody has disabled stays disabled. In the System scope, also replaces the repair
// program if it isn't a copy of the running program. Returns 0 or an exit code.
//
// Called for the active version. The caller must have the global prefs open, or hold the setup
// lock, so that this version doesn't uninstall the updater at the same time. Otherwise the job
// could be left behind.
int RepairWakeJob(UpdaterScope scope);

// Makes the link "Current" lead to the directory of a version. Fails if the version's program isn't
// there.
int NewCurrent(UpdaterScope scope, const base::Version& version);

// Each of these two functions deletes the directory of this process's version, and also succeeds if
// the directory doesn't exist. `UninstallThisVersion` returns an exit code.
bool DeleteVersionedInstallDirectory(UpdaterScope scope);
int UninstallThisVersion(UpdaterScope scope);

// Deletes the directories of all other versions. The caller must first have run the uninstallers of
// these versions, which usually delete their own directories. Returns false if one of the
// directories can't be deleted.
bool DeleteOtherVersions(UpdaterScope scope);

// Stops the hourly job. Has to be called before the last version is deleted. Otherwise the job
// would try to run a program that doesn't exist any more.
int StopWakeJob(UpdaterScope scope);

// Deletes the hourly job and its repair program. Has to be called last: if the job has started this
// process, systemd may kill this process soon after the call.
int RemoveWakeJob(UpdaterScope scope);

// Deletes this version, the programs that stand in for the legacy updater (legacy/shims.h), and the
// install directory with everything in it. Goes on after a failure, but only returns an error if
// this version can't be deleted. Other failures are logged.
int Uninstall(UpdaterScope scope);

// Installs this version and makes it the active one, as `DoSetup` and `NewCurrent` do. Normally,
// and after a failure, everything else stays as it was.
//
// But if the install directory or this version's directory is a symbolic link, or belongs to
// another user, the whole install directory is replaced by a new one. Apart from this version, the
// new one contains only a copy of the file `kept_name`.
int InstallAfresh(UpdaterScope scope, std::string_view kept_name);

// Deletes the programs that stand in for the legacy updater (legacy/shims.h), and everything in the
// install directory except this version's bundle, "Current", the application locks and the file
// `kept_name`. Logs what can't be deleted.
void RemoveAllElse(UpdaterScope scope, std::string_view kept_name);

}  // namespace updater

#endif  // LUMET_UPDATER_SETUP_SETUP_H_
