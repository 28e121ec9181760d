#ifndef LUMET_UPDATER_WORKERS_FACTORIES_H_
#define LUMET_UPDATER_WORKERS_FACTORIES_H_

#include "components/update_client/model/patcher.h"
#include "components/update_client/model/unzipper.h"
#include "lumet/updater/util/scope.h"

// These factories create objects that patch and decode files for the update client. The signatures
// of these files haven't been verified yet. So each file is processed by a child process of its
// own, a worker, which runs this version of the updater. There is no timeout. The process must have
// an `IpcSupportThread`.
namespace updater {

// Patches that no user is waiting for (`is_foreground` is false) are applied with the lowest
// priority. The result is the worker's, or a `WorkerFailure` (see worker_process.h) if the worker
// had no result.
base::scoped_refptr<update_client::PatcherFactory> MakePatcherFactory(UpdaterScope scope);

// Only `DecodeXz` uses a worker. If it fails or is cancelled, it leaves no output file. `Unzip`
// runs in this process. It also creates symbolic links, if their targets are inside the
// destination.
base::scoped_refptr<update_client::UnzipperFactory> MakeUnzipperFactory(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_WORKERS_FACTORIES_H_
