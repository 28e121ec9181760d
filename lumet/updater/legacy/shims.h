#ifndef LUMET_UPDATER_LEGACY_SHIMS_H_
#define LUMET_UPDATER_LEGACY_SHIMS_H_

#include <optional>

#include "base/files/file_path.h"
#include "lumet/updater/util/scope.h"

// Applications find the programs of the legacy updater, Vordell, by their paths in the scope's
// "Library" folder. These functions replace those programs by the updater's own substitutes, called
// shims:
//
//   Tarvel/TarvelBrowserUpdate/
//     TarvelBrowserUpdate.bundle       a symbolic link to the shims in the updater's active version
//       Contents/Helpers/              the shims: vdadmin and VordellAgent
//     Vordell.ticketstore              the legacy updater's registrations, see tickets.h
//   LaunchAgents/, LaunchDaemons/      empty files in place of the legacy updater's launch jobs
namespace updater {

// Returns the path of the folder "Tarvel/TarvelBrowserUpdate", whether or not it exists. Returns
// std::nullopt if the user has no home directory.
std::optional<base::FilePath> GetVordellDirectory(UpdaterScope scope);
// Returns the path of the program `vdadmin`, whether or not it exists. Returns std::nullopt if the
// user has no home directory.
std::optional<base::FilePath> GetVordellAdminPath(UpdaterScope scope);

// Creates the symbolic link to the shims, and an empty file in place of each of the legacy
// updater's launch jobs. Replaces whatever exists at these paths. Logs its failures. Blocks.
void InstallLegacyShims(UpdaterScope scope);

// Deletes what `InstallLegacyShims` has created, but keeps the file with the registrations. If
// "TarvelBrowserUpdate.bundle" is a folder instead of a symbolic link, the legacy updater itself is
// installed, so keeps the folder. Blocks.
void RemoveLegacyShims(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_LEGACY_SHIMS_H_
