#ifndef LUMET_UPDATER_IPC_UPDATE_SERVICE_STUB_H_
#define LUMET_UPDATER_IPC_UPDATE_SERVICE_STUB_H_

#include <memory>

#include "base/core/port_rights.h"
#include "base/functional/callback.h"
#include "lumet/updater/ipc/running_calls.h"
#include "lumet/updater/service/update_service.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Offers an `UpdateService` to other processes, under the name of its scope, for as long as it
// exists. Calls that are under way when it goes run on, but their callers are cut off.
//
// Every user may call the System scope's server. Those whose effective user isn't the server's can
// look, and have updated what is registered; `RegisterApp`, `Install` and `RunInstaller` answer
// them kPermissionDenied, and `CancelInstalls` does nothing. Their updates and checks wait for
// those of all others. Each of them may have so many unfinished ones, and so many questions that
// are still to be answered (running_calls.h). A further operation is answered kRetryLater, and
// periodic tasks as if they had run; a further question ends the connection, so that nobody takes
// an empty answer for a true one. `GetVersion` is always answered.
//
// `task_started` runs when a call is taken, and `task_ended` once for each of these: when its
// result has been sent, also if the caller has gone by then.
//
// Belongs to the service's sequence. Needs the thread pool and IPC support.
class UpdateServiceStub {
 public:
  // `port` has the name already. Otherwise the stub takes it as soon as it is free.
  UpdateServiceStub(base::scoped_refptr<UpdateService> service, UpdaterScope scope,
                    base::RepeatingClosure task_started, base::RepeatingClosure task_ended,
                    base::ScopedMachReceiveRight port = base::ScopedMachReceiveRight());
  ~UpdateServiceStub();

  // For a server that is to make room for another, however many calls it gets. `done` runs later,
  // and deletes the stub: when all calls of root and of the server's own user are answered, and so
  // are those of untrusted peers that this server still finishes. If it leaves soon, these are only
  // installs and periodic tasks. UntrustedPeers' other calls are cut off, and their proxy then
  // turns to the next server.
  void Retire(Retirement how, base::OnceClosure done);

 private:
  class Dispatch;

  const std::unique_ptr<Dispatch> dispatch_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_UPDATE_SERVICE_STUB_H_
