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

// Creates the symbolic link and the empty files, and replaces what is at their paths. Logs its
// failures. Blocks.
void InstallLegacyShims(UpdaterScope scope);

// Deletes the symbolic link and the empty files. Keeps the file with the registrations. Also keeps
// the bundle if it is a folder, since the legacy updater itself is installed then. Blocks.
void RemoveLegacyShims(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_LEGACY_SHIMS_H_
