#ifndef LUMET_UPDATER_SETUP_RECLAIM_FOLDERS_H_
#define LUMET_UPDATER_SETUP_RECLAIM_FOLDERS_H_

#include "lumet/updater/util/scope.h"

namespace updater {

// In the System scope, takes from everybody but root the right to write in the install directory,
// in all that it holds, and on the way from "Library" to each place where root runs or makes
// something. The launcher starts nothing that others can change, and a "chmod -R g+w" is quickly
// done.
//
// Begins by unmounting whatever a user's program serves at or below "Library". Such a disk says
// that everything on it is root's, or never answers. What is just mounting another one is killed.
//
// Whoever changes all owners below "Library", or has it back from a copy, gives it to somebody
// else. What they own there becomes root's again, and so do files of root's that they could write:
//
//   folders             as they are
//   files               as copies, since others may have the old ones open; in the install
//                       directory only
//   the global prefs    when somebody next opens them: a server may write them at any moment
//   bundles             by `ReclaimVersions`, which looks at their signature
//   "Current", vdadmin  as new links
//
// What root would believe or run because it is root's is deleted: the cloud's policies, whether a
// version has qualified, and programs at the end of these ways. So are pipes and other links.
//
// Also lets everybody read the folders that lead to this version's launcher, which a hardened
// machine may have closed. All else stays as it is, also a launcher that isn't set-user-id any
// more: somebody may want it so.
//
// Each process of the machine's updater but a crash handler begins with this, before it opens its
// log in the install directory. A setup does it again. From then on nobody can exchange what lies
// there. Failures are logged. Blocks.
void ReclaimFolders(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_SETUP_RECLAIM_FOLDERS_H_
