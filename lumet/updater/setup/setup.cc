#include "lumet/updater/setup/setup.h"

#include <errno.h>
#include <fcntl.h>
#include <stdint.h>
#include <stdio.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "base/core/scoped_fd.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/functional/bind.h"
#include "base/task/thread_pool.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/replace_with_link.h"
#include "lumet/updater/bundle/staged_bundle.h"
#include "lumet/updater/bundle/tree_entry.h"
#include "lumet/updater/legacy/shims.h"
#include "lumet/updater/setup/reclaim_folders.h"
#include "lumet/updater/util/installed_versions.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"
#include "platform/launch_jobs/launch_jobs.h"

namespace updater {
namespace {

bool IsSystem(UpdaterScope scope) { return scope == UpdaterScope::kSystem; }

platform::JobDomain WakeJobDomain(UpdaterScope scope) {
  return IsSystem(scope) ? platform::JobDomain::kSystem : platform::JobDomain::kUser;
}

const char* WakeJobLabel(UpdaterScope scope) {
  return IsSystem(scope) ? "com.tarvel.BrowserUpdater.wake.system"
                         : "com.tarvel.BrowserUpdater.wake";
}

// The shell script of a user's hourly job. It runs the updater's program of one version, which then
// wakes all installed versions:
//
//   $0  the install directory, which contains a directory for each version
//   $1  the path of the updater's program in the directory of a version
//
// The script first tries the active version, to which the link "Current" leads. If that fails, it
// tries all versions until one works. There are two reasons why the active version may fail:
// - "Current" is missing, or leads nowhere after an old backup was restored. The active version
//   repairs the link when another version wakes it.
// - The program doesn't work any more, for example after an upgrade of the distribution.
//
// `test -s` skips empty files. The shell would take such a file for a script, and its exit code
// would be 0.
constexpr char kWakeScript[] =
    R"(for updater in "$0"/Current/"$1" "$0"/[0-9]*/"$1"; do )"
    R"(test -s "$updater" && "$updater" --wake-all && exit; done; exit 1)";

// The shell script of the machine's hourly job. It runs as root:
//
//   $0  the install directory, which contains a directory for each version
//   $1  the path of the updater's program in the directory of a version
//   $2  "--system"
//   $3  the repair program, which is root's own copy of the updater's program below /var/lib
//
// Other users may have owned the install directory or a folder above it, for example after a "chown
// -R", and may have replaced programs there by their own. So the script goes through these steps:
//
// 1. It runs the repair program with "--test". The repair program makes root the owner of
//    everything again, deletes versions that others have changed (`ReclaimFolders`,
//    `ReclaimVersions`), and ends. The variable `failure` is 0 if this has succeeded. It can fail
//    because the repair program is missing, empty or damaged, or doesn't run on this machine any
//    more.
// 2. It looks for a version whose program only root can have changed. The repair program can't
//    guarantee this, for example if another user owns a folder above "/Library". So `is_roots`
//    checks the program and each folder above it, except "/": they must belong to root, and nobody
//    else may write to them. Symbolic links fail this check, since their mode lets everybody write.
// 3. If step 1 has failed, file systems that ordinary users serve (FUSE) may still be mounted. A
//    user's program that serves a file system can claim that everything there belongs to root. So
//    `is_roots` also requires that nothing lies on a file system of the type 65735546, which is
//    FUSE.
// 4. It runs the program that it has found, which wakes all installed versions. If that fails, it
//    goes on with the next version.
// 5. If no program has worked, it logs an error and fails.
constexpr char kSystemWakeScript[] = R"sh(
is_roots() {
  test -z "$1" ||
    { is_roots "${1%/*}" && test "$(find "$1" -maxdepth 0 -user 0 ! -perm /022)" &&
      { test $failure = 0 || stat -f -c %t "$1" | grep -qvx 65735546; }; }
}
test -s "$3" && "$3" --test $2
failure=$?
for updater in "$0"/[0-9]*/"$1"; do
  test -s "$updater" && is_roots "$updater" && "$updater" --wake-all $2 && exit
done
echo "No updater has worked. If no line above says why, install it from a fresh package." >&2
exit 1
)sh";

// Returns the path of the repair program. It lies below /var/lib, where only root can write. Nobody
// mounts /var/lib with "noexec", because packages of the distribution have programs there, too.
base::FilePath GetRepairProgram() {
  return base::GetMachineRoot()
      .Append("var/lib")
      .Append(WakeJobLabel(UpdaterScope::kSystem))
      .Append(GetExecutableRelativePath().BaseName());
}

// Locks repairs of the installation, until the caller closes the returned descriptor. Waits first
// if another process holds the lock.
base::ScopedFD LockRepairs() {
  const base::FilePath directory = *GetLocksDirectory(UpdaterScope::kSystem);
  base::CreateReadableDirectory(directory);
  base::ScopedFD lock(open(directory.Append("repair.lock").value().c_str(),
                           O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (lock.is_valid()) TEMP_FAILURE_RETRY(flock(lock.get(), LOCK_EX));
  return lock;
}

bool Flush(const base::FilePath& path) {
  return base::File(path, base::File::FLAG_OPEN | base::File::FLAG_READ).Flush();
}

// Copies the running program to the path of the repair program. Each version does this when it is
// installed, since the program of an older version may not run on this machine any more, for
// example after an upgrade of the distribution.
void SaveRepairProgram() {
  const base::FilePath place = GetRepairProgram();
  const base::FilePath draft = place.AddExtension("new");
  const base::ScopedFD lock = LockRepairs();
  const bool is_saved = base::CreateReadableDirectory(place.DirName()) &&
                        base::CopyFile(base::FilePath("/proc/self/exe"), draft) &&
                        base::SetPosixFilePermissions(draft, 0755) && Flush(draft) &&
                        base::ReplaceFile(draft, place, nullptr);
  PLOG_IF(ERROR, !is_saved) << "Cannot copy this program to " << place;
  if (!is_saved) base::DeleteFile(draft);
}

// Returns whether the repair program is a copy of the running program and can be executed.
bool HasRepairProgram() {
  int mode = 0;
  base::File own(base::FilePath("/proc/self/exe"), base::File::FLAG_OPEN | base::File::FLAG_READ);
  base::File copy(GetRepairProgram(), base::File::FLAG_OPEN | base::File::FLAG_READ);
  if (!base::GetPosixFilePermissions(GetRepairProgram(), &mode) || !(mode & S_IXUSR)) return false;
  std::vector<uint8_t> expected(1 << 16);
  std::vector<uint8_t> found(expected.size());
  while (const std::optional<size_t> size = own.ReadAtCurrentPos(expected)) {
    if (copy.ReadAtCurrentPos(found) != size || found != expected) return false;
    if (*size == 0) return true;
  }
  return false;
}

int InstallWakeJob(UpdaterScope scope) {
  return platform::InstallHourlyJob(WakeJobDomain(scope), WakeJobLabel(scope),
                                    WakeJobCommand(scope))
             ? 0
             : kErrorFailedToCreateWakeJob;
}

// The machine's launcher is set-user-id root. `StagedBundle` gives standard modes to all files of a
// bundle, so the launcher's mode is set afterwards.
constexpr char kLauncher[] = "Contents/Helpers/launcher";
constexpr mode_t kModeOfLauncher = S_ISUID | 0755;

// Returns whether users other than root may have changed the bundle, or still can. This is the case
// if another user owns anything in the bundle or can write to it, or if something is mounted on the
// bundle or on its version's directory.
bool MayOthersHaveChanged(const base::FilePath& bundle) {
  const std::optional<TreeEntry> version = WalkTo(bundle.DirName(), LastLink::kFollow);
  const std::optional<TreeEntry> entry =
      version && !version->is_mount ? version->Find(bundle.BaseName()) : std::nullopt;
  return entry ? !IsTrueOfTree(*entry, &TreeEntry::IsRootsAlone) : base::PathExists(bundle);
}

// Returns whether users other than root can still change a file in a bundle, since they own it, can
// write to it, or have it open for writing. `ReclaimFolders` has already taken the folders over, so
// nobody can move another file into the bundle.
bool CanOthersChangeFiles(const base::FilePath& bundle) {
  const auto is_final = [](const TreeEntry& entry) {
    if (!S_ISREG(entry.mode)) return true;
    // The kernel grants a read lease only if nobody has the file open for writing. The lease ends
    // when this descriptor is closed.
    const base::ScopedFD file(open(entry.ProcPath().c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return entry.IsRootsAlone() && fcntl(file.get(), F_SETLEASE, F_RDLCK) == 0;
  };
  const std::optional<TreeEntry> entry = WalkTo(bundle);
  return !entry || !IsTrueOfTree(*entry, is_final);
}

// `ReclaimFolders` may have put folders of a bundle into quarantine. Makes root the owner of these
// folders, and lets everybody enter them. The caller must have checked the bundle's signature.
void ReleaseFolders(const base::FilePath& bundle) {
  const auto release = [](const TreeEntry& entry) {
    return entry.owner != TreeEntry::kQuarantine ||
           (entry.SetStandardMode() && fchownat(entry.fd.get(), "", 0, 0, AT_EMPTY_PATH) == 0);
  };
  const std::optional<TreeEntry> entry = WalkTo(bundle);
  PLOG_IF(ERROR, !entry || !IsTrueOfTree(*entry, release)) << "Cannot take over " << bundle;
}

// Returns whether a version's bundle can be used as it is. In the System scope, the launcher must
// be set-user-id root, and the signature must be valid. If somebody has changed the owners or modes
// of the whole bundle, or has restored it from a copy, the launcher may not be set-user-id any
// more.
bool IsReadyToRun(UpdaterScope scope, const base::FilePath& bundle) {
  if (!IsSystem(scope)) return true;
  const std::optional<TreeEntry> entry = WalkTo(bundle);
  const std::optional<TreeEntry> launcher =
      entry ? entry->Find(base::FilePath(kLauncher)) : std::nullopt;
  return launcher && launcher->mode == (S_IFREG | kModeOfLauncher) &&
         VerifyUpdaterSignature(bundle);
}

// Checks the signature of a bundle's new copy, and then sets the set-user-id bit of the launcher in
// the copy. Does nothing in the User scope.
//
// Must not be called for an installed bundle. Another user may still have its launcher open for
// writing. After the signature was checked, this user could replace the launcher's content by a
// program of their own, and that program would get the set-user-id bit.
bool PrepareToRun(UpdaterScope scope, const base::FilePath& copy) {
  if (!IsSystem(scope)) return true;
  const base::FilePath launcher = copy.Append(kLauncher);
  if (!VerifyUpdaterSignature(copy)) return false;
  const bool is_done = chmod(launcher.value().c_str(), kModeOfLauncher) == 0 && Flush(launcher);
  PLOG_IF(ERROR, !is_done) << "Cannot set the mode of the launcher";
  return is_done;
}

int CopyBundle(UpdaterScope scope, const base::FilePath& source, const base::FilePath& place) {
  if (!CreateDirectoryForScope(scope, place.DirName())) {
    PLOG(ERROR) << "Cannot create " << place.DirName();
    return kErrorFailedToCopyBundle;
  }
  StagedBundle copy;
  if (!copy.CopyFrom(source, place, /*world_readable=*/IsSystem(scope)))
    return kErrorFailedToCopyBundle;
  if (!PrepareToRun(scope, copy.path())) return kErrorFailedToPrepareBundle;
  return copy.PutInPlace() ? 0 : kErrorFailedToCopyBundle;
}

int InstallBundle(UpdaterScope scope) {
  const std::optional<base::FilePath> place = GetUpdaterAppBundlePath(scope);
  if (!place || !base::IsRunningFromBundle()) {
    LOG(ERROR) << (place ? "This program is not in its bundle." : "There is no install directory.");
    return kErrorFailedToCopyBundle;
  }
  const base::FilePath running = base::MainBundlePath();
  if (running == base::MakeAbsoluteFilePath(*place) && IsReadyToRun(scope, *place)) return 0;

  const int error = CopyBundle(scope, running, *place);
  // Deletes the version's directory if it is empty. Otherwise the hourly job would try to start
  // this version.
  if (error != 0) rmdir(place->DirName().value().c_str());
  return error;
}

bool DeleteFolder(const std::optional<base::FilePath>& folder) {
  if (!folder) return false;
  // Deletion fails if a process of the updater, or this process itself, creates a file there at the
  // same time. So this may need several attempts.
  constexpr int kAttempts = 3;
  for (int attempt = 0; attempt < kAttempts; ++attempt)
    if (base::DeletePathRecursively(*folder)) return true;
  PLOG(ERROR) << "Deleting " << *folder << " failed";
  return false;
}

// Returns the name to which a directory is renamed before it is deleted. `ReplaceInstallDirectory`
// also uses this name while it prepares the new install directory. The name depends only on the
// directory, so the next call can delete what a killed process has left.
base::FilePath RemovedNameOf(const base::FilePath& directory) {
  return directory.DirName().Append("." + directory.BaseName().value() + ".removed");
}

// Renames a directory before it deletes it. Otherwise processes of the updater that still run, such
// as crash handlers, could create new files in it while it is being deleted.
bool MoveAndDelete(const base::FilePath& directory) {
  const base::FilePath moved = RemovedNameOf(directory);
  // Some file systems can't rename directories. Then the directory is deleted without being
  // renamed.
  const bool is_moved =
      DeleteFolder(moved) && rename(directory.value().c_str(), moved.value().c_str()) == 0;
  return DeleteFolder(is_moved ? moved : directory);
}

bool DeleteInstallDirectory(const base::FilePath& directory) {
  if (!MoveAndDelete(directory)) return false;
  // Writes the deletion to the disk. Otherwise a part of the directory could be there again after a
  // loss of power, and no process would ever delete it.
  Flush(directory.DirName());
  // Deletes the company's folder if it is empty. Other products may be in it.
  rmdir(directory.DirName().value().c_str());
  return true;
}

// Returns whether something other than a directory of this process's user is at `path`: a symbolic
// link, a file, or another user's directory.
bool IsNotOwnDirectory(const base::FilePath& path) {
  struct stat info;
  return lstat(path.value().c_str(), &info) == 0 &&
         !(S_ISDIR(info.st_mode) && info.st_uid == geteuid());
}

// Exchanges the directory `fresh` with what is at the path `old`. Some file systems can't exchange
// two names. There, the function only works if `old` is a symbolic link or an empty directory, and
// deletes it.
bool ExchangeDirectories(const base::FilePath& fresh, const base::FilePath& old) {
  const char* const from = fresh.value().c_str();
  const char* const to = old.value().c_str();
  return renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_EXCHANGE) == 0 ||
         ((errno == EINVAL || errno == EXDEV) && base::DeleteFile(old) && rename(from, to) == 0);
}

// Replaces the install directory by a new one that contains this version, the link "Current" and a
// copy of the file `kept_name`. The old directory stays in place until the new one is complete.
int ReplaceInstallDirectory(UpdaterScope scope, std::string_view kept_name) {
  const base::FilePath old = *GetInstallDirectory(scope);
  const base::FilePath fresh = RemovedNameOf(old);
  const base::FilePath version(GetUpdaterVersion());
  const base::FilePath bundle =
      fresh.Append(version).Append(GetUpdaterAppBundlePath(scope)->BaseName());
  const auto keep = [&](const base::FilePath& from, const base::FilePath& to) {
    return !base::PathExists(from) || (base::CopyFile(from, to) && Flush(to));
  };
  int error = DeleteFolder(fresh) ? CopyBundle(scope, base::MainBundlePath(), bundle)
                                  : kErrorFailedToCopyBundle;
  if (error == 0 &&
      !(keep(old.Append(kept_name), fresh.Append(kept_name)) &&
        ReplaceWithLink(fresh.Append(GetCurrentLinkPath(scope)->BaseName()), version) &&
        ExchangeDirectories(fresh, old))) {
    PLOG(ERROR) << "Cannot replace " << old;
    error = kErrorFailedToCopyBundle;
  }
  // Writes the exchange to the disk before the contents of the old directory are deleted. Otherwise
  // the old directory could be in place again after a loss of power, but without its contents.
  if (!Flush(old.DirName())) return kErrorFailedToCopyBundle;
  DeleteFolder(fresh);
  return error;
}

// Deletes everything in `directory` except the paths `kept`. Does nothing if `directory` is a
// symbolic link or belongs to another user.
void DeleteAllBut(std::initializer_list<base::FilePath> kept, const base::FilePath& directory) {
  if (IsNotOwnDirectory(directory)) return;
  base::FileEnumerator(directory, /*recursive=*/false, base::FileEnumerator::NAMES_ONLY)
      .ForEach([&](const base::FilePath& entry) {
        if (std::ranges::find(kept, entry) == kept.end()) DeleteFolder(entry);
      });
}

int FinishSetup(UpdaterScope scope) {
  // The crash handler would create this directory itself if it were missing. But when a process
  // crashes, the disk may be full.
  base::CreateDirectory(*GetCrashReportDirectory(scope));
  // A failure of `SaveRepairProgram` is only logged, because the hourly job also works without the
  // repair program. The job then runs a version that nobody but root can have changed, if there is
  // one, and that version makes root the owner of everything else.
  if (IsSystem(scope)) SaveRepairProgram();
  return InstallWakeJob(scope);
}

}  // namespace

std::vector<std::string> WakeJobCommand(UpdaterScope scope) {
  const base::FilePath directory = *GetInstallDirectory(scope);
  const base::FilePath program = GetExecutableRelativePath();
  if (!IsSystem(scope)) return {"/bin/sh", "-c", kWakeScript, directory.value(), program.value()};
  return {"/bin/sh",       "-c",       kSystemWakeScript,         directory.value(),
          program.value(), "--system", GetRepairProgram().value()};
}

int DoSetup(UpdaterScope scope) {
  ReclaimFolders(scope);
  if (const int error = InstallBundle(scope)) return error;
  return FinishSetup(scope);
}

void InstallCandidate(UpdaterScope scope, base::OnceCallback<void(int)> callback) {
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, {base::MayBlock(), base::WithBaseSyncPrimitives()},
      base::BindOnce(&DoSetup, scope), std::move(callback));
}

int ReclaimVersions(UpdaterScope scope) {
  if (!IsSystem(scope)) return 0;
  std::vector<base::FilePath> versions = GetOtherVersionDirectories(scope);
  versions.push_back(*GetVersionedInstallDirectory(scope));
  int result = 0;
  for (const base::FilePath& version : versions) {
    const base::FilePath bundle = version.Append(GetUpdaterAppBundlePath(scope)->BaseName());
    // If a process was killed while it replaced the bundle, the bundle may be partly deleted.
    // `FinishInterruptedReplacement` then restores it.
    //
    // If other users could change the bundle, this process restores it only after `LockRepairs`.
    // Otherwise another process could check the signature before the bundle is complete, and would
    // delete the version.
    if (!MayOthersHaveChanged(bundle)) FinishInterruptedReplacement(bundle);
    if (!MayOthersHaveChanged(bundle)) continue;
    // Another process may have replaced the bundle while this one waited for the lock, and may
    // already run programs from the new bundle. So this process must not replace it again.
    const base::ScopedFD lock = LockRepairs();
    FinishInterruptedReplacement(bundle);
    if (!MayOthersHaveChanged(bundle)) continue;
    // This must come before the signature is checked. Otherwise others could change a file after
    // the check, and then close it.
    const bool needs_copy = CanOthersChangeFiles(bundle);
    // A bundle is kept only if its signature is valid. Otherwise the version is deleted below.
    if (VerifyUpdaterSignature(bundle)) {
      // If others could only change folders, no copy is needed. The disk may be too full for one.
      if (!needs_copy) ReleaseFolders(bundle);
      if (!MayOthersHaveChanged(bundle)) continue;
      LOG(WARNING) << "A copy takes the place of " << bundle
                   << ", since others own files in it or can write them.";
      const int error = CopyBundle(scope, bundle, bundle);
      // Other users may still be able to change the new bundle: they may own a folder above it, or
      // the file system may make one user the owner of all files.
      result = std::max(result, MayOthersHaveChanged(bundle) ? kErrorFailedToCopyBundle : error);
      continue;
    }
    // If the version's program is missing, another process is just uninstalling the version, and
    // nothing is wrong.
    LOG_IF(ERROR, base::PathExists(version.Append(GetExecutableRelativePath())))
        << "Others have changed " << bundle
        << ", so it is deleted. Install the updater from a fresh package.";
    if (!MoveAndDelete(version) && base::PathExists(version)) result = kErrorFailedToDeleteFolder;
  }
  return result;
}

int RepairVersion(UpdaterScope scope, const base::Version& version) {
  const base::FilePath bundle = GetInstallDirectory(scope)
                                    ->Append(version.GetString())
                                    .Append(GetUpdaterAppBundlePath(scope)->BaseName());
  const int error = IsReadyToRun(scope, bundle) ? 0 : CopyBundle(scope, bundle, bundle);
  const bool has_current = base::PathExists(*GetCurrentLinkPath(scope));
  return error != 0 || has_current ? error : NewCurrent(scope, version);
}

int RepairWakeJob(UpdaterScope scope) {
  if (IsSystem(scope) && !HasRepairProgram()) SaveRepairProgram();
  if (platform::HasHourlyJob(WakeJobDomain(scope), WakeJobLabel(scope), WakeJobCommand(scope)))
    return 0;
  LOG(WARNING) << "The wake job is lost or out of date, and is installed again.";
  return InstallWakeJob(scope);
}

int NewCurrent(UpdaterScope scope, const base::Version& version) {
  const base::FilePath target(version.GetString());
  const std::optional<base::FilePath> directory = GetInstallDirectory(scope);
  if (!directory ||
      !base::PathExists(directory->Append(target).Append(GetExecutableRelativePath()))) {
    LOG(ERROR) << "Version " << target << " is not installed.";
    return kErrorFailedToLinkCurrent;
  }
  return ReplaceWithLink(*GetCurrentLinkPath(scope), target) ? 0 : kErrorFailedToLinkCurrent;
}

bool DeleteVersionedInstallDirectory(UpdaterScope scope) {
  // Deletes the program first. If this process is killed before it has deleted the rest, nobody can
  // run an incomplete version.
  if (const auto program = GetUpdaterExecutablePath(scope)) base::DeleteFile(*program);
  return DeleteFolder(GetVersionedInstallDirectory(scope));
}

int UninstallThisVersion(UpdaterScope scope) {
  return DeleteVersionedInstallDirectory(scope) ? 0 : kErrorFailedToDeleteFolder;
}

bool DeleteOtherVersions(UpdaterScope scope) {
  bool deleted = true;
  for (const base::FilePath& directory : GetOtherVersionDirectories(scope))
    deleted &= DeleteFolder(directory);
  return deleted;
}

int StopWakeJob(UpdaterScope scope) {
  return platform::StopJob(WakeJobDomain(scope), WakeJobLabel(scope), platform::JobTrigger::kTimer)
             ? 0
             : kErrorFailedToRemoveWakeJob;
}

int RemoveWakeJob(UpdaterScope scope) {
  if (IsSystem(scope)) DeleteFolder(GetRepairProgram().DirName());
  return platform::RemoveJob(WakeJobDomain(scope), WakeJobLabel(scope),
                             platform::JobTrigger::kTimer)
             ? 0
             : kErrorFailedToRemoveWakeJob;
}

int Uninstall(UpdaterScope scope) {
  const int result = UninstallThisVersion(scope);
  RemoveLegacyShims(scope);
  const std::optional<base::FilePath> directory = GetInstallDirectory(scope);
  LOG_IF(ERROR, !directory || !DeleteInstallDirectory(*directory))
      << "Failed to delete install directory.";
  return result;
}

int InstallAfresh(UpdaterScope scope, std::string_view kept_name) {
  ReclaimFolders(scope);
  // If the install directory or this version's directory is a symbolic link or belongs to another
  // user, the machine's launcher refuses to start an updater from this directory. So the whole
  // install directory is replaced.
  const bool has_other_directory = IsNotOwnDirectory(*GetInstallDirectory(scope)) ||
                                   IsNotOwnDirectory(*GetVersionedInstallDirectory(scope));
  if (const int error =
          has_other_directory ? ReplaceInstallDirectory(scope, kept_name) : InstallBundle(scope))
    return error;
  if (const int error = FinishSetup(scope)) return error;
  return NewCurrent(scope, base::Version(GetUpdaterVersion()));
}

void RemoveAllElse(UpdaterScope scope, std::string_view kept_name) {
  RemoveLegacyShims(scope);
  const base::FilePath version = *GetVersionedInstallDirectory(scope);
  DeleteAllBut({*GetUpdaterAppBundlePath(scope)}, version);
  const base::FilePath directory = *GetInstallDirectory(scope);
  // The application locks stay. If a background process was killed, an installer that it has
  // started may still run and hold the lock of its application. If the lock's file were deleted, a
  // second installer could change the application at the same time.
  DeleteAllBut({version, *GetCurrentLinkPath(scope), *GetAppLocksDirectory(scope),
                directory.Append(kept_name)},
               directory);
}

}  // namespace updater
