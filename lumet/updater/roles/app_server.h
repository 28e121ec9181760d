#ifndef LUMET_UPDATER_ROLES_APP_SERVER_H_
#define LUMET_UPDATER_ROLES_APP_SERVER_H_

#include "lumet/updater/app/app.h"

namespace updater {

// The role "server": the updater's background process, which serves clients over IPC. When a client
// finds no such process, it has the launcher start one. There are two services, and a process
// offers one of them:
//
// - The public service (`UpdateService`) installs and updates applications.
// - The internal service (`UpdateServiceInternal`) is what the hourly job calls. Each installed
//   version of the updater has its own. The switch "service=update-internal" selects it.
//
// Several versions of the updater can be installed. One of them is the active version, which does
// the work. So the table shows what a process does, depending on its own version:
//
//   its version              public service                internal service
//   older than the active    starts the active version's   does nothing, and deletes its
//     version                  process, and ends             own version at the end
//   candidate: newer, but    the same                      tests whether its version works
//     not yet tested                                         on this machine
//   qualified: tested with   makes its version the active one, and goes on as that
//     success, or the first
//     on this machine
//   active                   installs and updates          has the public service run its
//                                                            periodic tasks
//
// Special cases:
// - If the active version's process can't be started, another version offers the public service,
//   but refuses to do any work.
// - A version whose program is missing doesn't count as the active one.
// - If the link "Current" doesn't lead to the active version, that version repeats the steps by
//   which it became active. Until then, older versions aren't deleted.
// - A candidate that fails its test is deleted if a newer version is installed.
//
// A process goes through these steps:
// 1. It publishes the port of its service. If another process has that port already, it ends.
// 2. It waits for the global prefs if it has to make its version the active one, or if it offers
//    the public service of the active version. In the second case it keeps them open until it ends.
// 3. It serves clients until some time has passed since the last call.
// 4. If no application is left when the public service ends, it starts "uninstall-if-unused".
//
// The process ends earlier in two cases:
// - Another process waits for the global prefs, since it wants to install, recover or uninstall the
//   updater, or to make another version the active one. Then the public service only finishes the
//   calls of root and the installations that have begun.
// - The process has run for as long as it would wait for its first call. What it has read at its
//   start, such as the proxy settings, may be out of date by then. So it ends as soon as the calls
//   that it has are finished. Later calls of untrusted users are left to the next process.
//
// Exit codes:
// - 0 after the last call, or when the process has ended early
// - 1 if the prefs can't be opened, or if the user can't serve the scope
// - 2 if the version couldn't become the active one. The next process tries again.
// - 45 if no client has called, or if another process serves the clients
//
// If a process fails after it has published its port, it waits a short time for its client and
// closes the connection. Otherwise the client would go on waiting for an answer.
base::scoped_refptr<App> MakeAppServer();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_SERVER_H_
