#ifndef COMPONENTS_SERVICES_TESTING_IN_PROCESS_H_
#define COMPONENTS_SERVICES_TESTING_IN_PROCESS_H_

#include "components/update_client/model/patcher.h"
#include "components/update_client/model/unzipper.h"

// Runs the real patchers and decoders in the test's own process. In production they run in worker
// processes, which are started from the updater program. Needs the thread pool.
namespace update_client::testing {

base::scoped_refptr<PatcherFactory> MakeInProcessPatcherFactory();

// Returns a factory whose unzippers can't stop decoding. If `Unzipper::DecodeXz` is cancelled, the
// decoder still runs to its end, and the callback then gets false.
base::scoped_refptr<UnzipperFactory> MakeInProcessUnzipperFactory();

}  // namespace update_client::testing

#endif  // COMPONENTS_SERVICES_TESTING_IN_PROCESS_H_
