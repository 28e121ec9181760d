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

// Returns a factory for patchers. If no user is waiting (`is_foreground` is false), a patch is
// applied with the lowest priority. The patcher's callback gets the result of the worker or, if the
// worker returned none, a `WorkerFailure` (see worker_process.h).
base::scoped_refptr<update_client::PatcherFactory> MakePatcherFactory(UpdaterScope scope);

// Returns a factory for unzippers. Only their function `DecodeXz` uses a worker. If `DecodeXz`
// fails or is cancelled, it leaves no output file. `Unzip` runs in this process. It also creates
// symbolic links, if their targets are inside the destination.
base::scoped_refptr<update_client::UnzipperFactory> MakeUnzipperFactory(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_WORKERS_FACTORIES_H_
