#ifndef LUMET_UPDATER_ROLES_APP_FILE_WORKERS_H_
#define LUMET_UPDATER_ROLES_APP_FILE_WORKERS_H_

#include "lumet/updater/app/app.h"

// The roles behind lumet/updater/workers/factories.h. Both are an `AppWorker`.
namespace updater {

// Serves "patch.idl.FilePatcher", with "patch-worker-background-priority" at the lowest priority.
base::scoped_refptr<App> MakeAppPatchWorker();

// Serves "unzip.idl.Unzipper".
base::scoped_refptr<App> MakeAppUnzipWorker();

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_APP_FILE_WORKERS_H_
