#ifndef COMPONENTS_SERVICES_TESTING_IN_PROCESS_H_
#define COMPONENTS_SERVICES_TESTING_IN_PROCESS_H_

#include "components/update_client/model/patcher.h"
#include "components/update_client/model/unzipper.h"

// The real patchers and decoders without worker processes, for tests that have no updater program
// to start. They need the thread pool.
namespace update_client::testing {

base::scoped_refptr<PatcherFactory> MakeInProcessPatcherFactory();

// A cancelled decoding answers false, but not before it has ended.
base::scoped_refptr<UnzipperFactory> MakeInProcessUnzipperFactory();

}  // namespace update_client::testing

#endif  // COMPONENTS_SERVICES_TESTING_IN_PROCESS_H_
