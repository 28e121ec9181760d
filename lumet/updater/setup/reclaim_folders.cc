#include "lumet/updater/setup/reclaim_folders.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/core/scoped_fd.h"
#include "base/diagnostics/check_error.h"
#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/files/users_disks.h"
#include "base/important_file_writer/important_file_writer.h"
#include "base/threading/platform_thread.h"
#include "base/values/version.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/replace_with_link.h"
#include "lumet/updater/bundle/staging_directory.h"
#include "lumet/updater/bundle/tree_entry.h"
#include "lumet/updater/legacy/shims.h"
#include "lumet/updater/util/lock.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

// Returns the target of the symbolic link `name` in a directory. Returns an empty path if `name`
// isn't a symbolic link.
base::FilePath TargetOf(int directory, const base::FilePath& name) {
  char target[PATH_MAX];
  const ssize_t length = readlinkat(directory, name.value().c_str(), target, sizeof(target));
  return base::FilePath(std::string(target, length > 0 ? static_cast<size_t>(length) : 0));
}

// Returns the permission bits of `entry`, without the right of others than its owner to write, and
// with the bits `rights`. But a bundle, whose name ends with ".app", keeps the mode
// `kModeOfPartlyDeleted`, since this mode marks the bundle as partly deleted.
mode_t RestrictedModeOf(const TreeEntry& entry, mode_t rights) {
  const mode_t mode = entry.mode & 07777;
  const bool is_marked =
      mode == kModeOfPartlyDeleted && entry.CurrentPath().FinalExtension() == ".app";
  return is_marked ? mode : (mode & ~mode_t{S_IWGRP | S_IWOTH}) | rights;
}

// Takes the right to write to `entry` from everybody but root, and adds the permission bits
// `rights`. Skips symbolic links and entries of other users. Also skips files with several hard
// links: a user may have linked a file of root from another folder into this one, and the file's
// mode would change in both folders.
void RestrictMode(const TreeEntry& entry, mode_t rights = 0) {
  const mode_t mode = RestrictedModeOf(entry, rights);
  const bool is_ours =
      entry.owner == 0 && (S_ISDIR(entry.mode) || (S_ISREG(entry.mode) && entry.name_count == 1));
  if (!is_ours || mode == (entry.mode & 07777)) return;
  PLOG_IF(ERROR, chmod(entry.ProcPath().c_str(), mode) != 0)
      << "Cannot set the mode of what is root's";
}

// Deletes the file or symbolic link `entry`, which lies at `place`, and logs that.
void Delete(const TreeEntry& entry, const base::FilePath& place) {
  const base::FilePath target = TargetOf(entry.fd.get(), base::FilePath());
  // A user can have put any number of files there.
  LOG_IF(WARNING, base::IsWithinLogLimit())
      << "Deleting " << place << (target.empty() ? "" : ", a link to ") << target
      << ", since others could have put it there.";
  PLOG_IF(ERROR, unlink(place.value().c_str()) != 0) << "Cannot delete " << place;
}

// Returns whether `entry` must be taken away from other users: they could change it until now, but
// can't move it.
bool WasOpen(const TreeEntry& entry) { return entry.is_fixed && !entry.IsRootsAlone(); }

// Returns whether a folder belongs to root, or did so before it came into quarantine.
bool WasRoots(const TreeEntry& folder) {
  return folder.owner == 0 ||
         (folder.owner == TreeEntry::kQuarantine && folder.group != TreeEntry::kQuarantine);
}

// What others can have moved into a folder of the updater, so that root must not trust it there.
enum class MovedIn {
  kNothing,
  // Files and links, also those that belong to root. But no folder that only root could write to:
  // whoever moves a folder into another one must also be allowed to write to the moved folder.
  kFiles,
  // Files, links and folders, also those that belong to root. The updater's folder belonged to a
  // user, or a user can have prepared it in another place, with everything in it.
  kEverything,
};

// Returns what others can have moved into `folder`. `above` is the result for the folder that
// contains `folder`.
MovedIn GetMovedIn(const TreeEntry& folder, MovedIn above) {
  if (above == MovedIn::kEverything) return above;
  if (!WasOpen(folder)) return MovedIn::kNothing;
  return WasRoots(folder) && above == MovedIn::kNothing ? MovedIn::kFiles : MovedIn::kEverything;
}

// A folder of root keeps its group, since other programs may need it. Any other folder gets a group
// with the same id as the new owner. From the group, `WasRoots` later knows whose the folder was.
bool SetOwner(const TreeEntry& folder, uid_t owner) {
  const gid_t group = WasRoots(folder) ? static_cast<gid_t>(-1) : owner;
  return fchownat(folder.fd.get(), "", owner, group, AT_EMPTY_PATH) == 0;
}

// Takes a folder away from other users. The folder belongs to `kQuarantine` until somebody calls
// `Release`. So if this process is killed, the next one still knows that it has to check what is in
// the folder. The folder also gets the permission bits `rights`.
bool Quarantine(const TreeEntry& folder, mode_t rights = 0) {
  const auto take_as = [&](uid_t owner) {
    return SetOwner(folder, owner) && folder.SetMode(RestrictedModeOf(folder, S_IRWXU | rights));
  };
  // In some containers this user id doesn't exist, or root may not change owners, or may not write
  // to other users' folders. There, root becomes the owner at once if it can. The folder then
  // counts as safe, and root trusts its own files in there, whoever has moved them in.
  const bool is_done =
      (take_as(TreeEntry::kQuarantine) && access(folder.ProcPath().c_str(), W_OK) == 0) ||
      take_as(0);
  PLOG_IF(ERROR, !is_done) << "Cannot take over " << folder.CurrentPath();
  return is_done;
}

// Makes root the owner of a folder once the updater's files in it have been checked.
void Release(const TreeEntry& folder) {
  PLOG_IF(ERROR, !SetOwner(folder, 0)) << "Cannot take over " << folder.CurrentPath();
}

// Returns the paths of all folders from `top` to `place`, and `place` itself.
std::vector<base::FilePath> GetPathsTo(const base::FilePath& top, const base::FilePath& place) {
  std::vector<base::FilePath> paths = {place};
  while (paths.back() != top) paths.push_back(paths.back().DirName());
  std::ranges::reverse(paths);
  return paths;
}

// Makes sure that only root can change what is at `place`, and the folders on the path from `top`
// to `place`. Adds the permission bits `rights` to these folders, for example 0055 to let everybody
// enter them.
//
// Begins with `top`, since another user can replace anything in a folder that they own. Puts the
// folders that others could change into quarantine, and adds them to `quarantined`. Deletes the
// symbolic links and files on the path that others can have put there. Otherwise root could create
// files in the folder to which such a link leads, or run such a file as a program.
//
// Follows other symbolic links. One `place` needs this: installers call the program `vdadmin` by a
// path that leads through such a link into the bundle of a version. The function deletes nothing in
// the bundle, because `ReclaimVersions` is responsible for bundles.
//
// Returns whether something was deleted, so that nothing is at `place` any more.
bool ReclaimPath(const base::FilePath& top, const base::FilePath& place, mode_t rights,
                 std::vector<TreeEntry>& quarantined) {
  MovedIn moved_in = MovedIn::kNothing;  // What others can have moved to `here`.
  for (const base::FilePath& here : GetPathsTo(top, place)) {
    std::optional<TreeEntry> entry = WalkTo(here);
    if (!entry) return false;
    if (!S_ISDIR(entry->mode)) {
      const bool is_trusted = moved_in == MovedIn::kNothing && !WasOpen(*entry);
      if (is_trusted || entry->CurrentPath() != here) continue;
      Delete(*entry, here);
      return true;
    }
    moved_in = GetMovedIn(*entry, moved_in);
    if (moved_in == MovedIn::kNothing) {
      RestrictMode(*entry, rights);
    } else if (Quarantine(*entry, rights)) {
      quarantined.push_back(std::move(*entry));
    }
  }
  return false;
}

bool IsVersion(const std::string& name) { return base::Version(name).IsValid(); }

// The name of the updater's bundle in the directory of each version.
const std::string& BundleName() {
  static const std::string name = GetExecutableRelativePath().SplitComponents().front();
  return name;
}

// Returns the components of a path in the install directory, relative to that directory.
std::vector<std::string> NamesInInstallation(const base::FilePath& place) {
  base::FilePath relative;
  GetInstallDirectory(UpdaterScope::kSystem)->AppendRelativePath(place, &relative);
  return relative.SplitComponents();
}

// Returns whether `folder` is the bundle of a version, or lies in such a bundle. `ReclaimVersions`
// checks these bundles later.
//
// Also returns true for the folders in a staging directory, since another process may be about to
// put a copy from there in the place of the bundle. Returns false for the staging directory itself:
// if it stayed in quarantine, no process would ever delete it.
bool IsInBundle(const base::FilePath& folder) {
  const std::vector<std::string> names = NamesInInstallation(folder);
  return names.size() > 1 && IsVersion(names[0]) &&
         (names[1] == BundleName() || (names.size() > 2 && names[1].starts_with(kStagingPrefix)));
}

// Changes the group of a file to root's. Needed after `WriteFileAtomically`, which gives the new
// file the group of the old one.
void TakeGroup(const base::FilePath& place) {
  const int result = lchown(place.value().c_str(), static_cast<uid_t>(-1), 0);
  PLOG_IF(ERROR, result != 0) << "Cannot set the group of " << place;
}

// Makes root the owner of the global prefs. Doesn't replace the file by a copy: a background
// process may be writing to the prefs while they are copied, and the copy would lack this change.
//
// The previous owner may still have the file open, and could change it later. So the file gets the
// sticky bit, which tells the next process that opens the prefs to replace the file.
//
// Until the file belongs to root, its previous owner can create another hard link to it in a folder
// of their own. That folder would then contain a file that belongs to root, but that the previous
// owner can still change if they have it open. So if there is another link, the function gives the
// file back to its previous owner, with its old group and mode, and returns false. The caller must
// then replace the file by a copy.
bool TakeOverPrefs(const TreeEntry& entry) {
  struct stat old, now;
  const auto set_mode = [&](mode_t mode) { return chmod(entry.ProcPath().c_str(), mode) == 0; };
  const auto set = [&](uid_t owner, gid_t group, mode_t mode) {
    return fchownat(entry.fd.get(), "", owner, group, AT_EMPTY_PATH) == 0 && set_mode(mode);
  };
  // Sets the sticky bit before root becomes the owner. If this process is killed in between, the
  // next process still sees that the file has to be replaced.
  set_mode(S_ISVTX | 0644);
  // Each user who may write to the file can also create a hard link to it. So the links are counted
  // only after `set` has left this right to root alone.
  const bool is_done = fstat(entry.fd.get(), &old) == 0 && set(0, 0, S_ISVTX | 0644) &&
                       fstat(entry.fd.get(), &now) == 0;
  PLOG_IF(ERROR, !is_done) << "Cannot take over " << entry.CurrentPath();
  // `st_nlink` is 0 if a background process has just replaced the file by a new one.
  if (!is_done || now.st_nlink <= 1) return true;
  // Uses the owner and mode from `entry`, since another process of root may have taken the file
  // over before `old` was read.
  set(entry.owner, old.st_gid, entry.mode & 0777);
  return false;
}

// Deals with a file in the install directory that other users can have changed, or have put there.
//
// If other users own the file or could write to it, replaces it by a copy that belongs to root.
// Such a user may still have the old file open, and could change it at any time.
//
// Deletes what root would trust or run. Also deletes what the updater can't have created, such as a
// named pipe, or a link other than "Current". Otherwise each process of the updater would block
// when it opens the pipe, and would write to any file to which the link leads.
//
// `bytes_left` is the number of bytes that may still be copied. Once they are used up, files are
// deleted instead. Otherwise a user could create many sparse files, which need no space, and their
// copies would fill the disk. The global prefs are copied in any case, since all registrations
// would be lost with them.
void ReplaceFile(const TreeEntry& entry, const base::FilePath& place, int64_t& bytes_left) {
  constexpr int64_t kMostData = 64 << 20;
  // Each file reduces `bytes_left` by this number in addition to its size, because writing many
  // small files to the disk takes long.
  constexpr int64_t kCostOfFile = 1 << 20;
  if (IsInBundle(place.DirName())) return;
  const std::vector<std::string> names = NamesInInstallation(place);
  // Deletes the file in two cases:
  // - It has the name of a version's bundle. The version couldn't be installed, since its bundle
  //   has to be a folder.
  // - It lies in a bundle that doesn't belong to a version. Nobody checks the signature of such a
  //   bundle, but root could run its programs. The hourly job also looks for programs in a folder
  //   with a name like "1x". Installers look for programs in "Current", and somebody may have
  //   replaced this link by a folder.
  if (names.size() > 1 && names[1] == BundleName()) return Delete(entry, place);
  // The updater trusts cloud policies if they belong to root. Another user may have changed this
  // file, so it must not become root's. The enterprise companion fetches the policies again.
  if (names.front() == "DeviceManagement") return Delete(entry, place);

  const bool is_prefs = names.back() == kPrefsFileName;
  // The prefs of a version say whether the version has passed its test and may become the active
  // one. Another user may have changed them, so they are deleted. Then the version has to pass the
  // test again.
  if (IsVersion(names.front()) && (is_prefs || names.back() == kPrefsCopyName))
    return Delete(entry, place);
  // Nobody else can change this file. Another process of root may be writing it.
  if (S_ISREG(entry.mode) && entry.IsRootsAlone()) return;

  const bool is_global_prefs = is_prefs && names.size() == 1;
  if (is_global_prefs && S_ISREG(entry.mode) && entry.name_count == 1 &&
      base::GetFileSize(base::FilePath(entry.ProcPath())).value_or(kMostData) < kMostData &&
      TakeOverPrefs(entry)) {
    return;
  }

  std::string content;
  if (const base::FilePath target = TargetOf(entry.fd.get(), base::FilePath());
      place == *GetCurrentLinkPath(UpdaterScope::kSystem) && IsVersion(target.value())) {
    ReplaceWithLink(place, target);
  } else if ((bytes_left > 0 || is_global_prefs) &&
             base::ReadRegularFileToString(base::FilePath(entry.ProcPath()), &content, kMostData)) {
    bytes_left -= kCostOfFile + static_cast<int64_t>(content.size());
    if (base::ImportantFileWriter::WriteFileAtomically(place, content)) TakeGroup(place);
  } else {
    Delete(entry, place);
  }
}

// Makes sure that only root can change anything in the folder `entry`, which lies at the path
// `place` in the install directory. Skips entries on which something is mounted, and those that
// another process deletes at the same time. `above` says what others can have moved into the folder
// that contains `entry`.
void ReclaimTree(const TreeEntry& entry, const base::FilePath& place, MovedIn above,
                 int64_t& bytes_left, int depth = 0) {
  constexpr int kMaxDepth = 32;  // The updater's own folders aren't nested that deeply.
  const MovedIn moved_in = GetMovedIn(entry, above);
  const bool was_open = moved_in != MovedIn::kNothing;
  if (was_open) {
    // This must come before anything in the folder is changed. Otherwise another user could put
    // another file in the place of the one that is being changed.
    if (!Quarantine(entry)) return;
  } else {
    RestrictMode(entry);
  }
  if (depth == kMaxDepth) return;
  base::DirectoryReader names(entry.fd.get(), ".", /*follows_link=*/false);
  if (!names.IsValid()) return;
  while (const char* const name = names.Next()) {
    std::optional<TreeEntry> child = TreeEntry::Open(names.fd(), name);
    if (!child || child->is_mount) continue;
    child->is_fixed = entry.is_fixed;
    const base::FilePath child_place = place.Append(name);
    if (S_ISDIR(child->mode)) {
      ReclaimTree(*child, child_place, moved_in, bytes_left, depth + 1);
    } else if (was_open || WasOpen(*child)) {
      ReplaceFile(*child, child_place, bytes_left);
    } else {
      RestrictMode(*child);
    }
  }
  if (!was_open || IsInBundle(place)) return;
  // A staging directory can contain a bundle in the folder "old". If the version's own bundle is
  // missing or partly deleted, `ReclaimVersions` would install the bundle from "old" instead. Other
  // users may have prepared that bundle, so "old" is deleted.
  if (place.BaseName().value().starts_with(kStagingPrefix) &&
      !base::DeleteRecursivelyAt(entry.fd.get(), kRestoreDirectory)) {
    return;
  }
  Release(entry);
}

struct ProtectedPath {
  base::FilePath place;
  mode_t rights = 0;  // Permission bits that everybody gets on the whole way from "Library".
};

// Returns the paths at which root runs programs or creates files.
std::vector<ProtectedPath> GetProtectedPaths(const base::FilePath& library) {
  return {
      // The clients of all users start the background process with the launcher in this folder.
      {GetLauncherPath(UpdaterScope::kSystem)->DirName(), 0055},
      // The enterprise companion. If it is deleted but still needed, the updater installs it again.
      {library.Append("Application Support/Tarvel/EnterpriseCompanion/EnterpriseCompanion")},
      // Contains the folder for temporary files, in which installers are unpacked and run.
      // `GetTempDir` corrects the mode of that folder itself.
      {base::GetLocalDirectory(base::StandardDirectory::kCaches)},
      {library.Append("PrivilegedHelperTools/com.tarvel.TarvelBrowser.UpdaterPrivilegedHelper")},
      // `InstallLegacyShims` creates files in these folders.
      {library.Append("LaunchAgents")},
      {library.Append("LaunchDaemons")},
  };
}

void ReclaimAll(const base::FilePath& library) {
  constexpr UpdaterScope scope = UpdaterScope::kSystem;
  std::vector<TreeEntry> quarantined;
  for (const auto& [place, rights] : GetProtectedPaths(library))
    ReclaimPath(library, place, rights, quarantined);
  const base::FilePath directory = *GetInstallDirectory(scope);
  // `ReclaimPath` has put the folders that were open into quarantine, so `GetMovedIn` still
  // recognises these folders. Where quarantine doesn't work, these folders belong to root now, and
  // `GetMovedIn` regards them as safe.
  MovedIn above = MovedIn::kNothing;
  for (const base::FilePath& place : GetPathsTo(library, directory.DirName()))
    if (const std::optional<TreeEntry> folder = WalkTo(place)) above = GetMovedIn(*folder, above);
  int64_t bytes_left = 1 << 30;  // The updater's own files need far less.
  if (const std::optional<TreeEntry> entry = WalkTo(directory); entry && S_ISDIR(entry->mode))
    ReclaimTree(*entry, directory, above, bytes_left);
  // Installers run `vdadmin`, which they find through a symbolic link. If `ReclaimPath` has deleted
  // that link, it is created again at once. The next background process would also create it, but
  // an installer may run before that.
  const bool is_lost = ReclaimPath(library, *GetVordellAdminPath(scope), 0055, quarantined);
  if (is_lost && base::PathExists(*GetCurrentLinkPath(scope))) InstallLegacyShims(scope);
  // Releases the folders only now, because several of these paths lead through the same folders.
  // Some paths lead into a version's bundle, whose folders stay in quarantine.
  for (const TreeEntry& folder : quarantined)
    if (std::ranges::count(folder.CurrentPath().SplitComponents(), BundleName()) == 0)
      Release(folder);
}

// Gives the calling thread a mount namespace of its own: a copy of all mounts that no other process
// can change. This fails in a container that may not mount anything, and in a chroot whose root
// directory isn't a mount point.
bool GetOwnMounts() {
  return unshare(CLONE_NEWNS) == 0 && mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) == 0;
}

// Returns whether this process would survive `GetOwnMounts`. A service can have a system call
// filter (seccomp) that kills each process that mounts something. So if there is any filter, a
// child process calls `GetOwnMounts` first.
bool SurvivesGettingOwnMounts() {
  if (prctl(PR_GET_SECCOMP) == 0) return true;
  // If this process has inherited that it ignores SIGCHLD, the kernel would discard the exit code.
  signal(SIGCHLD, SIG_DFL);
  const pid_t child = fork();
  if (child == 0) {
    prctl(PR_SET_DUMPABLE, 0);  // If the child is killed, it leaves no core file.
    GetOwnMounts();
    _exit(0);
  }
  int status = 0;
  return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

// A thread that calls `ReclaimAll`. If possible, the thread has a mount namespace of its own, where
// no user can mount anything. Otherwise a user could cover the folders that `ReclaimAll` takes over
// with new file systems again and again, so that `ReclaimAll` would never reach the folders.
class ReclaimingThread final : public base::PlatformThread::Delegate {
 public:
  explicit ReclaimingThread(const base::FilePath& library) : library_(library) {}
  ~ReclaimingThread() override = default;

  void Run() {
    base::PlatformThreadHandle thread;
    PCHECK(base::PlatformThread::CreateWithType(/*stack_size=*/0, this, &thread,
                                                base::ThreadType::kDefault));
    base::PlatformThread::Join(thread);
  }

 private:
  void ThreadMain() override {
    // If this thread has no mount namespace of its own, users can still mount file systems again
    // and again, so the loop below has to end after a few rounds.
    const bool has_own_mounts = SurvivesGettingOwnMounts() && GetOwnMounts();
    base::UnmountUsersDisks(library_);
    // The owner of a folder can rename it at any time, and so hide a file system in it from
    // `UnmountUsersDisks`. `ReclaimAll` makes root the owner, and then the file system is found.
    int rounds = 0;
    do {
      ReclaimAll(library_);
    } while (!base::UnmountUsersDisks(library_).empty() && (has_own_mounts || ++rounds < 10));
  }

  const base::FilePath library_;
};

}  // namespace

void ReclaimFolders(UpdaterScope scope) {
  if (scope != UpdaterScope::kSystem) return;
  // If another process is repairing the folders, waits until it has finished. Otherwise this
  // process could mistake that process's new files for files that a user has moved in. Goes on
  // after five seconds, since a user's disk may have stopped the other process, and this one
  // unmounts the disk.
  const auto lock = CreateScopedLock(".reclaim", scope, base::Seconds(5));
  const base::FilePath library = *GetLibraryDirectory(scope);
  ReclaimingThread(library).Run();
  // Unmounts the file systems for all other processes, too. Only root can change the folders now,
  // so users can't mount new file systems there. But as long as a user's file system covers a
  // folder, that user can mount another one over it. So this may need several rounds.
  for (int round = 0; round < 10; ++round) {
    const std::vector<base::FilePath> disks = base::UnmountUsersDisks(library);
    if (disks.empty()) break;
    for (const base::FilePath& disk : disks)
      LOG(WARNING) << "Unmounted what a user's program served at " << disk;
  }
}

}  // namespace updater
