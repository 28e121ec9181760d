#ifndef LUMET_UPDATER_ROLES_APP_SERVER_H_
#define LUMET_UPDATER_ROLES_APP_SERVER_H_

#include "lumet/updater/app/app.h"

namespace updater {

// The role "server", which the launcher starts for a client. With "service=update-internal" it
// serves this version's `UpdateServiceInternal`, and otherwise the scope's `UpdateService`.
//
// It first takes the global prefs, and learns its duty from how it stands to the active version:
//
//   this version is         public service          internal service
//   older                   inactive                inactive; deletes this version at the end
//   newer, not qualified    inactive                tries to qualify
//   newer and qualified,    takes over, and goes on as the active one
//     or the first ever
//   the active one          does the work           has the public one run its periodic tasks
//
// Only the active public server keeps the global prefs, and so their lock, while it runs. If it
// ends with no application left, it starts "uninstall-if-unused".
//
// Exit codes: 0 a while after its last call, 45 when none ever came, 1 without prefs, and 2 when it
// failed to take over, which the next start tries again. Before it ends with 1 or 2 it waits that
// same while for its client, to hang up on him.
base::scoped_refptr<App> MakeAppServer();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_SERVER_H_
