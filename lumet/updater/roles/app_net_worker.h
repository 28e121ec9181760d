#ifndef LUMET_UPDATER_ROLES_APP_NET_WORKER_H_
#define LUMET_UPDATER_ROLES_APP_NET_WORKER_H_

#include "lumet/updater/app/app.h"

// The role behind lumet/updater/net/worker_transfer.h.
namespace updater {

// An `AppWorker` that serves "updater.idl.FetchService".
base::scoped_refptr<App> MakeAppNetWorker();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_NET_WORKER_H_
