#include "lumet/updater/setup/close_folders.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <optional>

#include "base/diagnostics/logging.h"
#include "base/files/directory_reader.h"
#include "base/files/places.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/tree_entry.h"
#include "lumet/updater/legacy/shims.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

// Has others do nothing there but what they need. A link, a file that has other names, and what
// isn't root's may be somebody's own.
void Close(const TreeEntry& entry, mode_t needed = 0) {
  const mode_t mode = (entry.mode & 07777 & ~mode_t{S_IWGRP | S_IWOTH}) | needed;
  const bool is_ours =
      entry.owner == 0 && (S_ISDIR(entry.mode) || (S_ISREG(entry.mode) && entry.name_count == 1));
  if (!is_ours || mode == (entry.mode & 07777)) return;
  PLOG_IF(ERROR, chmod(entry.Path().c_str(), mode) != 0) << "Cannot set the mode of what is root's";
}

// While others could write there, they may have put in a folder, a link or a program of their own,
// and root would go on making and running things that they can exchange. What lies behind a link of
// root's, as a program in a bundle may, is looked at elsewhere.
void TakeOver(const TreeEntry& entry, const base::FilePath& place) {
  const bool is_done =
      S_ISDIR(entry.mode)
          ? fchownat(entry.fd.get(), "", 0, 0, AT_EMPTY_PATH) == 0 && entry.SetStandardMode()
          : entry.Place() != place || unlink(place.value().c_str()) == 0;
  PLOG_IF(ERROR, !is_done) << "Cannot take over " << place;
}

// From the top, so that what comes next can't be exchanged any more.
void CloseWay(const base::FilePath& top, const base::FilePath& place, mode_t needed) {
  if (place != top) CloseWay(top, place.DirName(), needed);
  const std::optional<TreeEntry> entry = WalkTo(place);
  if (!entry) return;
  if (entry->owner != 0 && entry->is_fixed) return TakeOver(*entry, place);
  Close(*entry, needed);
}

// While others could write here, one of them may have put a pipe in the place of a file, at which
// every process would wait, or a link, through which root would write elsewhere. These go.
//
// Passes over a mount, and over what vanishes meanwhile: neither keeps anything else open.
void CloseTree(const TreeEntry& entry, int depth) {
  constexpr int kMaxDepth = 32;  // The updater makes nothing as deep.
  if (S_ISDIR(entry.mode) && entry.owner != 0 && entry.is_fixed) {
    TakeOver(entry, entry.Place());
  } else {
    Close(entry);
  }
  if (!S_ISDIR(entry.mode) || depth == kMaxDepth) return;
  base::DirectoryReader names(entry.fd.get(), ".", /*follows_link=*/false);
  if (!names.IsValid()) return;
  while (const char* const name = names.Next()) {
    std::optional<TreeEntry> child = TreeEntry::Open(names.fd(), name);
    if (!child || child->is_mount) continue;
    child->is_fixed = entry.is_fixed;
    if (child->owner != 0 && !S_ISDIR(child->mode) && !S_ISREG(child->mode)) {
      PLOG_IF(ERROR, unlinkat(names.fd(), name, 0) != 0) << "Cannot delete " << name;
    } else {
      CloseTree(*child, depth + 1);
    }
  }
}

}  // namespace

void CloseFolders(UpdaterScope scope) {
  if (scope != UpdaterScope::kSystem) return;
  const base::FilePath library = *GetLibraryDirectory(scope);
  const struct {
    base::FilePath place;
    mode_t needed = 0;  // By everybody, on the whole way.
  } places[] = {
      // Every user's clients start the server there.
      {GetLauncherPath(scope)->DirName(), 0055},
      // Installers run "vdadmin", through a link.
      {*GetVordellAdminPath(scope)},
      // The enterprise companion, which only runs if its folder is closed.
      {library.Append("Application Support/Tarvel/EnterpriseCompanion")},
      // The folder for temporary files, where installers are unpacked and run. It closes itself.
      {base::GetLocalDirectory(base::StandardDirectory::kCaches)},
      {library.Append("PrivilegedHelperTools/com.tarvel.TarvelBrowser.UpdaterPrivilegedHelper")},
  };
  for (const auto& [place, needed] : places) CloseWay(library, place, needed);
  if (const std::optional<TreeEntry> entry = WalkTo(*GetInstallDirectory(scope)))
    CloseTree(*entry, 0);
}

}  // namespace updater
