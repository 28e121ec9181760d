#ifndef LUMET_UPDATER_LEGACY_SHIMS_H_
#define LUMET_UPDATER_LEGACY_SHIMS_H_

#include <optional>

#include "base/files/file_path.h"
#include "lumet/updater/util/scope.h"

// Applications know the programs of the legacy updater, Vordell, by their places in a scope's
// "Library". Programs of ours answer there:
//
//   Tarvel/TarvelBrowserUpdate/
//     TarvelBrowserUpdate.bundle       a link through "Current" into the updater's "Helpers"
//       Contents/Helpers/vdadmin, VordellAgent
//     Vordell.ticketstore              see tickets.h
//   LaunchAgents/, LaunchDaemons/      empty files in place of the legacy updater's jobs
namespace updater {

// The first of these folders, and the admin tool. Nothing when the user has no home. Whether
// anything is there is not checked.
std::optional<base::FilePath> GetVordellDirectory(UpdaterScope scope);
std::optional<base::FilePath> GetVordellAdminPath(UpdaterScope scope);

// Puts the link and the empty files in place of what is there. Failures are logged. Blocks.
void InstallLegacyShims(UpdaterScope scope);

// Takes them away. The tickets stay, and so does a bundle that is the legacy updater's own. Blocks.
void RemoveLegacyShims(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_LEGACY_SHIMS_H_
