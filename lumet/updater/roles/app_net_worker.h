#ifndef LUMET_UPDATER_ROLES_APP_NET_WORKER_H_
#define LUMET_UPDATER_ROLES_APP_NET_WORKER_H_

#include "lumet/updater/app/app.h"

// The role behind lumet/updater/net/worker_transfer.h.
namespace updater {

// An `AppWorker` that serves "updater.idl.FetchService".
base::scoped_refptr<App> MakeAppNetWorker();

// Makes a worker that root has started the user "nobody", for good, after it has taken its channel.
// Returns 0, or 85 if anything of that fails. The process must have a single thread: with more, the
// system may report success and leave some of them as they were.
int DropNetWorkerPrivileges();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_NET_WORKER_H_
