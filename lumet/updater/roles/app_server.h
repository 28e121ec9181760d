#ifndef LUMET_UPDATER_ROLES_APP_SERVER_H_
#define LUMET_UPDATER_ROLES_APP_SERVER_H_

#include "lumet/updater/app/app.h"

namespace updater {

// The role "server", which the launcher starts for a client. With "service=update-internal" it
// serves this version's `UpdateServiceInternal`, and otherwise the scope's `UpdateService`.
//
// Its duty depends on how it stands to the active version:
//
//   this version is         public service          internal service
//   older                   starts the active       inactive; deletes this version at the end
//   newer, not qualified    one's server            tries to qualify
//   newer and qualified,    takes over, and goes on as the active one
//     or the first ever
//   the active one          does the work           has the public one run its periodic tasks
//
// A public service that can't start the active one's server answers as inactive. A version whose
// program is gone isn't active. If "Current" doesn't lead to the active one, that takes over once
// more, and older ones stay until then. A version that has tried to qualify in vain deletes itself
// if a still newer one is installed.
//
// A server that serves first takes its name, and ends at once if another has it. Then it waits for
// the global prefs if it needs them: to take over, or for as long as it does the work. The lock of
// the prefs is what other processes need to take over, to install, recover or uninstall. So when
// one waits for it, the public server leaves as soon as it has finished what root asked for and
// what is being installed.
//
// A server that is as old as an idle one may get leaves as soon as nobody needs it any more,
// however often it is called: what it has learnt at its start, such as a proxy, may no longer hold.
// Whoever calls the public one before that is still served, and all later calls of other users turn
// to the next server.
//
// If the public server ends with no application left, it starts "uninstall-if-unused".
//
// Exit codes: 0 a while after its last call or to make room, 45 when none ever came or another
// server has the calls, 1 without prefs, and 2 when it failed to take over, which the next start
// tries again. One that can't serve after it has taken its name waits that same while for its
// client, to hang up on it.
base::scoped_refptr<App> MakeAppServer();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_SERVER_H_
