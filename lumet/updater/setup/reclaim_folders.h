#ifndef LUMET_UPDATER_SETUP_RECLAIM_FOLDERS_H_
#define LUMET_UPDATER_SETUP_RECLAIM_FOLDERS_H_

#include "lumet/updater/util/scope.h"

namespace updater {

// Makes sure that only root can change what the machine's updater runs and trusts. Also replaces or
// deletes files that other users could change until now. Does nothing in the User scope.
//
// Why this is necessary: somebody may have run "chown -R" or "chmod -R g+w" on "/Library", or have
// restored it from a backup in which it belonged to another user. Then this other user can replace
// programs that root runs, put symbolic links where root writes, or mount a file system of their
// own. They can also open files, and change them even after root owns the files again. Besides, the
// launcher refuses to start an updater that others can change, so nothing would be updated any
// more.
//
// Nor can root trust its own files in such a folder: a user may have moved a program there that
// belongs to root, but whose interpreter is the user's own. Tools that root runs in a user's home
// leave such programs. So a folder that others could change first gets the owner
// `TreeEntry::kQuarantine`. Root becomes its owner only when the updater's files in it have been
// checked. In containers where this owner can't be used, root becomes the owner at once, and trusts
// its own files there.
//
// If a folder of root's was open, but the folder above it wasn't, root still trusts the folders in
// it to which only root could write, with everything in them. To move a folder into another one, a
// user must be allowed to write to the moved folder.
//
// What the function does, in this order:
//
// 1. It unmounts every FUSE file system that an ordinary user has mounted at "/Library" or in a
//    folder below. The user's program that serves the file system can claim that everything belongs
//    to root, or never respond.
// 2. It goes from "/Library" down to each folder in which root creates files, and to each program
//    outside the install directory that root runs. On the way, it makes root the owner of folders
//    that were open to others, and deletes links and files that others can have put there.
// 3. It goes through everything in the install directory, and takes the right to write from
//    everybody but root there too. What others could change, or could have moved in, is treated
//    like this:
//
//      folders                become root's, and nobody else can write to them any more. Those that
//                             were root's before keep their group.
//      others' files          are replaced by copies, since others may have the old ones open.
//                             Files that are too large or too many are deleted instead.
//      the global prefs       become root's. A background process may be writing to this file now,
//                             so it is replaced by a copy only when a process next opens the prefs.
//      versions' bundles      are left to `ReclaimVersions`, which checks their signature. Their
//                             folders stay in quarantine until then.
//      links to versions      are created again: "Current", and the link through which installers
//                             find the program `vdadmin`
//      cloud policies,        are deleted, since root would trust them
//      versions' prefs
//      other bundles' files   are deleted, since root would run them
//      pipes, other links     are deleted
//
// The function takes these steps on a thread with a mount namespace of its own, where users can't
// mount anything. Then it unmounts the users' file systems for all other processes, too. Some
// containers, chroots and services don't allow such a namespace. There, users can still mount file
// systems in the meantime, so the function repeats its steps up to ten times.
//
// A service can have a system call filter that kills each process that unmounts something. There,
// this process is killed if a user has mounted a file system, so it never trusts that file system
// or waits for it. If the filter returns an error instead, this process may have to wait until
// another process of the updater unmounts the file system. The hourly job does that.
//
// What the caller may rely on afterwards: only root can replace or change anything in these
// folders. But the bundles may still contain what others have put there. So the caller must call
// `ReclaimVersions` before it runs an installed program.
//
// The function doesn't undo everything that a hostile user may have done. For example, it keeps the
// global prefs, in which the user may have registered applications or stopped all updates. The
// section "Start over" in docs/troubleshooting.md says what to do after such an attack.
//
// A user who has owned a folder can still mount one more file system there for each `fusermount`
// that they have stopped half-way. `fusermount` is set-user-id root and mounts file systems for
// ordinary users. It first checks that the folder belongs to the user, and then mounts the file
// system. If the user stops it after the check, it can mount the file system at any later time. The
// next process that calls this function unmounts that again.
//
// Failures are only logged. But if no thread can be started, the process ends. The function can't
// help if another user owns a folder above "/Library": that user can still replace the whole folder
// "/Library".
//
// The function also lets everybody read the folders that lead to this version's launcher and to
// `vdadmin`, even if root has created them with a strict umask. The function changes nothing else.
// For example, if the launcher isn't set-user-id any more, the function doesn't repair this, since
// an administrator may want it so.
//
// Each process of the machine's updater, except crash handlers, calls this first, before it opens
// its log in the install directory. `DoSetup` and `InstallAfresh` call it again. Blocks. Only one
// process at a time should do this work, so the function first waits for a lock, for up to five
// seconds.
void ReclaimFolders(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_SETUP_RECLAIM_FOLDERS_H_
