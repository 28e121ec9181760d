#ifndef LUMET_UPDATER_ROLES_APP_NET_WORKER_H_
#define LUMET_UPDATER_ROLES_APP_NET_WORKER_H_

#include "lumet/updater/app/app.h"

// The role of the worker process that lumet/updater/net/worker_transfer.h starts.
namespace updater {

// Makes HTTP requests for the parent, through the interface "updater.idl.FetchService" (see
// `AppWorker`).
base::scoped_refptr<App> MakeAppNetWorker();

// If root has started this worker, receives the IPC channel from the parent, and then changes the
// user of this process to "nobody", so that it can never become root again. Returns 0, or the exit
// code 85 if that fails. Must be called while the process has only one thread.
int DropNetWorkerPrivileges();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_NET_WORKER_H_
