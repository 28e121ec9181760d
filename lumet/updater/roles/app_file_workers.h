#ifndef LUMET_UPDATER_ROLES_APP_FILE_WORKERS_H_
#define LUMET_UPDATER_ROLES_APP_FILE_WORKERS_H_

#include "lumet/updater/app/app.h"

// The roles of the worker processes that lumet/updater/workers/factories.h starts (see
// `AppWorker`).
namespace updater {

// Applies patches to files, through the interface "patch.idl.FilePatcher". With the switch
// "patch-worker-background-priority", the process has the lowest priority.
base::scoped_refptr<App> MakeAppPatchWorker();

// Decodes xz files, through the interface "unzip.idl.Unzipper". The other functions of this
// interface aren't used: the background process itself unpacks packages.
base::scoped_refptr<App> MakeAppUnzipWorker();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_FILE_WORKERS_H_
