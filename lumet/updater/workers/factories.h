#ifndef LUMET_UPDATER_WORKERS_FACTORIES_H_
#define LUMET_UPDATER_WORKERS_FACTORIES_H_

#include "components/update_client/model/patcher.h"
#include "components/update_client/model/unzipper.h"
#include "lumet/updater/util/scope.h"

// Patches and xz files are read before any signature is checked, so that happens in workers: one
// process of this version's updater for each call. There is no time limit. IPC must be running.
namespace updater {

// A patch that isn't in the foreground gets a worker of the lowest priority. Its result is the
// worker's, or a `WorkerFailure` (worker_process.h).
base::scoped_refptr<update_client::PatcherFactory> MakePatcherFactory(UpdaterScope scope);

// Packages are unzipped in this process, with the links that stay inside. A decoding that fails or
// is cancelled leaves no output file.
base::scoped_refptr<update_client::UnzipperFactory> MakeUnzipperFactory(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_WORKERS_FACTORIES_H_
