#include "lumet/updater/setup/reclaim_folders.h"

#include <fcntl.h>
#include <limits.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/files/users_disks.h"
#include "base/important_file_writer/important_file_writer.h"
#include "base/strings/string_number_conversions.h"
#include "base/threading/platform_thread.h"
#include "base/values/version.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/replace_with_link.h"
#include "lumet/updater/bundle/tree_entry.h"
#include "lumet/updater/legacy/shims.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

// Empty for all but links.
base::FilePath TargetOf(int directory, const base::FilePath& name) {
  char target[PATH_MAX];
  const ssize_t length = readlinkat(directory, name.value().c_str(), target, sizeof(target));
  return base::FilePath(std::string(target, length > 0 ? static_cast<size_t>(length) : 0));
}

// Returns whether a process, which /proc shows in the folder `process`, works in "Library" or
// below, or has something open there.
bool UsesLibrary(const base::FilePath& process, const base::FilePath& library) {
  const auto is_there = [&](const base::FilePath& place) {
    return place == library || library.IsParent(place);
  };
  if (is_there(TargetOf(AT_FDCWD, process.Append("cwd")))) return true;
  base::DirectoryReader files(AT_FDCWD, process.Append("fd").value().c_str(),
                              /*follows_link=*/false);
  int count = 0;
  while (const char* const file = files.IsValid() ? files.Next() : nullptr) {
    // Looking through a million of them would take root seconds, for each process.
    constexpr int kMostFiles = 1000;
    if (is_there(TargetOf(files.fd(), base::FilePath(file))) || ++count > kMostFiles) return true;
  }
  return false;
}

// Kills every fusermount that is about to mount a file system in `library` for a user, and returns
// whether there was one. fusermount is set-user-id root. It enters a folder, or opens a file, looks
// whether that is the user's, and then mounts the file system there. A user can stop it before the
// last step, and have it go on at any later time, when the folder or the file is root's again.
bool KillRunningFusermounts(const base::FilePath& library) {
  bool has_killed_any = false;
  base::FileEnumerator(base::FilePath("/proc"), /*recursive=*/false,
                       base::FileEnumerator::NAMES_ONLY, "[0-9]*")
      .ForEach([&](const base::FilePath& process) {
        const base::FilePath program = TargetOf(AT_FDCWD, process.Append("exe"));
        int id = 0;
        if (program.BaseName().value().starts_with("fusermount") && UsesLibrary(process, library) &&
            base::StringToInt(process.BaseName().value(), &id)) {
          has_killed_any |= kill(id, SIGKILL) == 0;
        }
      });
  return has_killed_any;
}

// Has others do nothing there but what they need. A link, a file that has other names, and what
// isn't root's may be somebody's own.
void RestrictMode(const TreeEntry& entry, mode_t rights = 0) {
  const mode_t mode = (entry.mode & 07777 & ~mode_t{S_IWGRP | S_IWOTH}) | rights;
  const bool is_ours =
      entry.owner == 0 && (S_ISDIR(entry.mode) || (S_ISREG(entry.mode) && entry.name_count == 1));
  if (!is_ours || mode == (entry.mode & 07777)) return;
  PLOG_IF(ERROR, chmod(entry.ProcPath().c_str(), mode) != 0)
      << "Cannot set the mode of what is root's";
}

void Delete(const base::FilePath& place) {
  PLOG_IF(ERROR, unlink(place.value().c_str()) != 0) << "Cannot delete " << place;
}

bool TakeOverFolder(const TreeEntry& entry) {
  const bool is_done =
      fchownat(entry.fd.get(), "", 0, 0, AT_EMPTY_PATH) == 0 && entry.SetStandardMode();
  PLOG_IF(ERROR, !is_done) << "Cannot take over " << entry.CurrentPath();
  return is_done;
}

// From the top, so that what comes next can't be exchanged any more. While others could write
// there, they may have put in a folder, a link or a program of their own, and root would go on
// making and running things that they can exchange. What lies behind a link of root's, as a program
// in a bundle may, is looked at elsewhere.
//
// True if something had to go.
bool ReclaimPath(const base::FilePath& top, const base::FilePath& place, mode_t rights) {
  if (place != top && ReclaimPath(top, place.DirName(), rights)) return true;
  const std::optional<TreeEntry> entry = WalkTo(place);
  if (!entry) return false;
  if (entry->owner == 0 || !entry->is_fixed) {
    RestrictMode(*entry, rights);
  } else if (S_ISDIR(entry->mode)) {
    TakeOverFolder(*entry);
  } else if (entry->CurrentPath() == place) {
    Delete(place);
    return true;
  }
  return false;
}

bool IsVersion(const std::string& name) { return base::Version(name).IsValid(); }

// A file that is written anew keeps the old one's.
void TakeGroup(const base::FilePath& place) {
  const int result = lchown(place.value().c_str(), static_cast<uid_t>(-1), 0);
  PLOG_IF(ERROR, result != 0) << "Cannot set the group of " << place;
}

// Makes root the owner of the global prefs. A background process may write them at any moment, so a
// copy that is made here could undo its last change. Others may have the file open, and go on
// writing to it. So it gets the sticky bit, by which the next process that opens the prefs knows
// that it has to write them to a new file.
void TakeOverPrefs(const TreeEntry& entry) {
  const bool is_done = fchownat(entry.fd.get(), "", 0, 0, AT_EMPTY_PATH) == 0 &&
                       chmod(entry.ProcPath().c_str(), S_ISVTX | 0644) == 0;
  PLOG_IF(ERROR, !is_done) << "Cannot take over " << entry.CurrentPath();
}

// Has a new file of root's take the place of one that others own or could write: they may have that
// one open, and write to it at any time. What the updater can't have written goes, such as a pipe,
// at which every process would wait, or a link, through which root would write elsewhere.
//
// So does what there is no `bytes_left` for: many files that are nothing but a hole cost others
// little, but their copies fill the disk, and hold up everything else.
void ReplaceFile(const TreeEntry& entry, const base::FilePath& place, int64_t& bytes_left) {
  constexpr int64_t kMostData = 64 << 20;
  constexpr int64_t kCostOfFile = 1 << 20;  // It is flushed.
  static const std::string bundle = GetExecutableRelativePath().SplitComponents().front();
  base::FilePath in_installation;
  GetInstallDirectory(UpdaterScope::kSystem)->AppendRelativePath(place, &in_installation);
  const std::vector<std::string> names = in_installation.SplitComponents();
  const bool is_of_version = IsVersion(names.front());
  // Whoever makes bundles root's looks at their signature first.
  if (is_of_version && names.size() > 2 && names[1] == bundle) return;
  // These hold because nobody but root can have written them. The companion fetches them again.
  if (names.front() == "DeviceManagement") return Delete(place);

  const bool is_prefs = names.back() == kPrefsFileName;
  // A version that has lost these qualifies again. They could say that it needn't.
  if (is_of_version && (is_prefs || names.back() == kPrefsCopyName)) return Delete(place);
  if (is_prefs && names.size() == 1 && S_ISREG(entry.mode) && entry.name_count == 1 &&
      base::GetFileSize(base::FilePath(entry.ProcPath())).value_or(kMostData) < kMostData) {
    return TakeOverPrefs(entry);
  }

  std::string content;
  if (const base::FilePath target = TargetOf(entry.fd.get(), base::FilePath());
      IsVersion(target.value())) {
    ReplaceWithLink(place, target);
  } else if (bytes_left > 0 &&
             base::ReadRegularFileToString(base::FilePath(entry.ProcPath()), &content, kMostData)) {
    bytes_left -= kCostOfFile + static_cast<int64_t>(content.size());
    if (base::ImportantFileWriter::WriteFileAtomically(place, content)) TakeGroup(place);
  } else {
    Delete(place);
  }
}

// Passes over a mount, and over what vanishes meanwhile: neither keeps anything else open.
void ReclaimTree(const TreeEntry& entry, const base::FilePath& place, int64_t& bytes_left,
                 int depth = 0) {
  constexpr int kMaxDepth = 32;  // The updater makes nothing as deep.
  if (entry.owner == 0) {
    RestrictMode(entry);
  } else if (entry.is_fixed) {
    // In one that stays theirs, they could lead root elsewhere.
    if (!TakeOverFolder(entry)) return;
    // Such as that of crash reports.
    if (const bool is_private = !(entry.mode & (S_IRWXG | S_IRWXO)); is_private)
      chmod(entry.ProcPath().c_str(), S_IRWXU);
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
      ReclaimTree(*child, child_place, bytes_left, depth + 1);
    } else if (child->is_fixed && !child->IsRootsAlone()) {
      ReplaceFile(*child, child_place, bytes_left);
    } else {
      RestrictMode(*child);
    }
  }
}

struct ProtectedPath {
  base::FilePath place;
  mode_t rights = 0;  // By everybody, on the whole way.
};

// To each place where root runs or makes something.
std::vector<ProtectedPath> GetProtectedPaths(const base::FilePath& library) {
  return {
      // Every user's clients start the server there.
      {GetLauncherPath(UpdaterScope::kSystem)->DirName(), 0055},
      // The enterprise companion, which only runs if its folder is closed.
      {library.Append("Application Support/Tarvel/EnterpriseCompanion")},
      // The folder for temporary files, where installers are unpacked and run. It closes itself.
      {base::GetLocalDirectory(base::StandardDirectory::kCaches)},
      {library.Append("PrivilegedHelperTools/com.tarvel.TarvelBrowser.UpdaterPrivilegedHelper")},
      // Files of the legacy updater's are made anew there.
      {library.Append("LaunchAgents")},
      {library.Append("LaunchDaemons")},
  };
}

void ReclaimAll(const base::FilePath& library, const std::vector<ProtectedPath>& paths) {
  constexpr UpdaterScope scope = UpdaterScope::kSystem;
  for (const auto& [place, rights] : paths) ReclaimPath(library, place, rights);
  const base::FilePath directory = *GetInstallDirectory(scope);
  int64_t bytes_left = 1 << 30;  // Far more than the updater's own files need.
  if (const std::optional<TreeEntry> entry = WalkTo(directory); entry && S_ISDIR(entry->mode))
    ReclaimTree(*entry, directory, bytes_left);
  // Installers run it, through a link, and the next one may come before the next server.
  const bool is_lost = ReclaimPath(library, *GetVordellAdminPath(scope), 0);
  if (is_lost && base::PathExists(*GetCurrentLinkPath(scope))) InstallLegacyShims(scope);
}

}  // namespace

void ReclaimFolders(UpdaterScope scope) {
  if (scope != UpdaterScope::kSystem) return;
  const base::FilePath library = *GetLibraryDirectory(scope);
  const std::vector<ProtectedPath> paths = GetProtectedPaths(library);
  // Whoever still owns another folder may go on mounting there.
  const auto covers_protected_path = [&](const base::FilePath& disk) {
    return GetInstallDirectory(scope)->IsParent(disk) ||
           std::ranges::any_of(paths, [&](const ProtectedPath& path) {
             return disk == path.place || disk.IsParent(path.place);
           });
  };
  const auto has_unmounted = [&] {
    const std::vector<base::FilePath> disks = base::UnmountUsersDisks(library);
    for (const base::FilePath& disk : disks)
      LOG(WARNING) << "Unmounted what a user's program served at " << disk;
    return std::ranges::any_of(disks, covers_protected_path);
  };
  // Until a folder is closed, they can mount the next one there.
  do {
    while (has_unmounted()) KillRunningFusermounts(library);
    ReclaimAll(library, paths);
    // A killed one may still finish its call to mount.
    for (int i = 0; i < 10 && KillRunningFusermounts(library); ++i)
      base::PlatformThread::Sleep(base::Milliseconds(10));
  } while (has_unmounted());
}

}  // namespace updater
