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

// Versions come and go, so the job runs whichever is current. The link can also be lost, or come
// from a backup and lead to a version that isn't there. Then any version will do: the active one is
// woken by it, and puts the link right. So it will if the current one doesn't work any more, such
// as after an upgrade of the distribution: a newer version may have come that does. An empty
// program would pass for a script that succeeds.
constexpr char kWakeScript[] =
    R"(for updater in "$0"/Current/"$1" "$0"/[0-9]*/"$1"; do )"
    R"(test -s "$updater" && "$updater" --wake-all && exit; done; exit 1)";

// The same for the machine's updater, also after somebody else has owned the install directory, or
// the way there, and made use of that. Root's own copy of the program ($3) first gives everything
// back to root and deletes what isn't as our maker has signed it, as all processes of the updater
// do when they start.
//
// It can't do that everywhere, and may be missing, or not run any more. So a program runs only if
// nobody but root can have changed it, or have another one run there. `is_roots` believes no link,
// whose mode lets everybody write, and, after a failure, no disk that a program serves: that could
// be a user's, and says of owners what it likes.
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

// Nobody else can write there, and programs may run: the system's own packages have theirs there.
base::FilePath GetRepairProgram() {
  return base::GetMachineRoot()
      .Append("var/lib")
      .Append(WakeJobLabel(UpdaterScope::kSystem))
      .Append(GetExecutableRelativePath().BaseName());
}

// The turn lasts as long as the result.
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

// Any version's will do, but a newer one may still run where an older one doesn't any more.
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

// Returns whether the repair program is a copy of the running program that root can execute.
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

// In the machine's bundles. Every other file there has the mode that `StagedBundle` gives a copy.
constexpr char kLauncher[] = "Contents/Helpers/launcher";
constexpr mode_t kModeOfLauncher = S_ISUID | 0755;

// Whoever owns a file there, or could write to it, may do so at any time. So may whoever has
// mounted the version or its bundle.
bool MayOthersHaveChanged(const base::FilePath& bundle) {
  const std::optional<TreeEntry> version = WalkTo(bundle.DirName(), LastLink::kFollow);
  const std::optional<TreeEntry> entry =
      version && !version->is_mount ? version->Find(bundle.BaseName()) : std::nullopt;
  return entry ? !IsTrueOfTree(*entry, &TreeEntry::IsRootsAlone) : base::PathExists(bundle);
}

// Whatever somebody does to a whole tree shows in the launcher: a new owner, new modes and a copy
// each take its special bit away.
bool IsReadyToRun(UpdaterScope scope, const base::FilePath& bundle) {
  if (!IsSystem(scope)) return true;
  const std::optional<TreeEntry> entry = WalkTo(bundle);
  const std::optional<TreeEntry> launcher =
      entry ? entry->Find(base::FilePath(kLauncher)) : std::nullopt;
  return launcher && launcher->mode == (S_IFREG | kModeOfLauncher) &&
         VerifyUpdaterSignature(bundle);
}

// Only a copy can be trusted with that mode: where it lies, others may have the launcher open since
// a time when they could write there, and change it after it has been checked.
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
  // An empty directory would pass for an installed version.
  if (error != 0) rmdir(place->DirName().value().c_str());
  return error;
}

bool DeleteFolder(const std::optional<base::FilePath>& folder) {
  if (!folder) return false;
  // The updater's processes, this one too, may put a file there while it is emptied.
  constexpr int kAttempts = 3;
  for (int attempt = 0; attempt < kAttempts; ++attempt)
    if (base::DeletePathRecursively(*folder)) return true;
  PLOG(ERROR) << "Deleting " << *folder << " failed";
  return false;
}

// Always the same, so that the next call clears away what a killed process has left.
base::FilePath RemovedNameOf(const base::FilePath& directory) {
  return directory.DirName().Append("." + directory.BaseName().value() + ".removed");
}

// It is moved away first: the updater's processes, and crash handlers that start just now, go on
// making files by its name, which leads nowhere from then on.
bool MoveAndDelete(const base::FilePath& directory) {
  const base::FilePath moved = RemovedNameOf(directory);
  // Some file systems move no directories.
  const bool is_moved =
      DeleteFolder(moved) && rename(directory.value().c_str(), moved.value().c_str()) == 0;
  return DeleteFolder(is_moved ? moved : directory);
}

bool DeleteInstallDirectory(const base::FilePath& directory) {
  if (!MoveAndDelete(directory)) return false;
  // Or a loss of power could bring back a part, which nobody would ever delete.
  Flush(directory.DirName());
  // The company's folder, unless other products are in it.
  rmdir(directory.DirName().value().c_str());
  return true;
}

// Whether there is a link, a file or somebody else's directory.
bool IsNotOwnDirectory(const base::FilePath& path) {
  struct stat info;
  return lstat(path.value().c_str(), &info) == 0 &&
         !(S_ISDIR(info.st_mode) && info.st_uid == geteuid());
}

// Some file systems can't exchange two names. There a link can still go, but no directory that has
// something in it.
bool ExchangeDirectories(const base::FilePath& fresh, const base::FilePath& old) {
  const char* const from = fresh.value().c_str();
  const char* const to = old.value().c_str();
  return renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_EXCHANGE) == 0 ||
         ((errno == EINVAL || errno == EXDEV) && base::DeleteFile(old) && rename(from, to) == 0);
}

// The new one is made beside the old one, which stays until the new one is complete.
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
  // Or a loss of power could bring the old one back, without what was in it.
  if (!Flush(old.DirName())) return kErrorFailedToCopyBundle;
  DeleteFolder(fresh);
  return error;
}

// Does nothing to what a link leads to, or to somebody else's directory.
void DeleteAllBut(std::initializer_list<base::FilePath> kept, const base::FilePath& directory) {
  if (IsNotOwnDirectory(directory)) return;
  base::FileEnumerator(directory, /*recursive=*/false, base::FileEnumerator::NAMES_ONLY)
      .ForEach([&](const base::FilePath& entry) {
        if (std::ranges::find(kept, entry) == kept.end()) DeleteFolder(entry);
      });
}

int FinishSetup(UpdaterScope scope) {
  // The crash handler would make it as well, but not on a full disk.
  base::CreateDirectory(*GetCrashReportDirectory(scope));
  // If there is no such copy, the job runs only what nobody but root can have changed.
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
    if (!MayOthersHaveChanged(bundle)) continue;
    // Whoever is done starts programs from the new bundle at once. A second one must not replace
    // that as well.
    const base::ScopedFD lock = LockRepairs();
    if (!MayOthersHaveChanged(bundle)) continue;
    // What others may have put in there isn't even copied.
    if (VerifyUpdaterSignature(bundle)) {
      LOG(WARNING) << "A copy takes the place of " << bundle
                   << ", since others own files in it or can write them.";
      const int error = CopyBundle(scope, bundle, bundle);
      // It stays theirs where they can move it, and on disks that give everything to one user.
      result = std::max(result, MayOthersHaveChanged(bundle) ? kErrorFailedToCopyBundle : error);
      continue;
    }
    // One without its program is just being uninstalled.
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
  // Should this be killed, a version without its program is known to be nobody's any more.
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
  // Which the launcher refuses.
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
  // An installer that a killed server has left running still has its turn.
  DeleteAllBut({version, *GetCurrentLinkPath(scope), *GetAppLocksDirectory(scope),
                directory.Append(kept_name)},
               directory);
}

}  // namespace updater
