#ifndef LUMET_UPDATER_ROLES_APP_SERVER_H_
#define LUMET_UPDATER_ROLES_APP_SERVER_H_

#include "lumet/updater/app/app.h"

namespace updater {

// The role "server": the updater's background process, which serves clients over IPC. If a client
// finds no such process, it starts one through the launcher. There are two services, and each
// process offers one of them:
//
// - The public service (`UpdateService`) installs and updates applications.
// - The internal service (`UpdateServiceInternal`) is called by the hourly job. Each installed
//   version of the updater has its own. The switch "service=update-internal" selects it.
//
// Several versions of the updater can be installed. One of them is the active version, which does
// the work. What a process does depends on its own version:
//
//   its version              public service                internal service
//   older than the active    starts the active version's   does nothing, and deletes its
//     version                  process, and ends             own version when it ends
//   candidate: newer, but    starts the active version's   tests whether its version works
//     not yet tested           process, and ends             on this machine
//   qualified: tested with   first makes its version the active one, and then does what the
//     success, or the first    next line says
//     on this machine
//   active                   installs and updates          calls `RunPeriodicTasks` of the
//                              applications                  public service
//
// Special cases:
// - If the active version's process can't be started, the process of another version offers the
//   public service, but refuses to do any work.
// - A version whose program is missing doesn't count as the active one.
// - If the link "Current" doesn't point to the active version, the active version repeats the steps
//   by which it became active. Until then, older versions aren't deleted.
// - A candidate that fails its test is deleted if a newer version is installed.
// - If the updater was installed with "--eularequired", candidates aren't tested until a user has
//   accepted the license agreement.
//
// A process goes through these steps:
// 1. It publishes the port of its service. If another process has published that port already, this
//    process ends.
// 2. It opens the global prefs if it has to make its version the active one, or if it offers the
//    public service of the active version. If another process has them open, it waits. The public
//    service keeps them open until the process ends.
// 3. It serves clients. It ends ten seconds after the last call has finished, or after five minutes
//    without any call.
// 4. If the public service ends and no application needs the updater any more, the process starts
//    the role "uninstall-if-unused".
//
// The process ends earlier in two cases:
// - Another process waits for the global prefs, because it wants to install, recover or uninstall
//   the updater, or to make another version the active one. Then the public service only finishes
//   the calls of root and the installations that have begun.
// - The process has run for five minutes, and clients still call it. What it has read at its start,
//   such as the proxy settings, may be out of date by then. So it finishes the calls that have
//   arrived, and ends. It leaves later calls of untrusted users to the next process.
//
// Exit codes:
// - 0 after the last call, or when the process has ended early
// - 1 if the prefs can't be opened, or if the process runs as the wrong user for its scope
// - 2 if the version couldn't become the active one. The next process tries again.
// - 45 if no client has called, or if another process serves the clients
//
// If a process fails after it has published its port, it waits a short time for its first client,
// and closes the client's connection. Otherwise the client would go on waiting for an answer.
base::scoped_refptr<App> MakeAppServer();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_SERVER_H_
