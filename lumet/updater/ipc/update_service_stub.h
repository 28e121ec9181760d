#ifndef LUMET_UPDATER_IPC_UPDATE_SERVICE_STUB_H_
#define LUMET_UPDATER_IPC_UPDATE_SERVICE_STUB_H_

#include <memory>

#include "base/core/port_rights.h"
#include "base/functional/callback.h"
#include "lumet/updater/ipc/running_calls.h"
#include "lumet/updater/service/update_service.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Offers an `UpdateService` to other processes, through a port whose name depends on the scope.
// When the stub is destroyed, it closes all connections, but calls that are already running
// continue.
//
// A user's updater can only be called by that user. The machine's updater can be called by all
// users, but for users other than root there are restrictions:
//
// - `RegisterApp`, `Install` and `RunInstaller` return kPermissionDenied, and `CancelInstalls` does
//   nothing.
// - Updates, checks and periodic tasks run one after another, and only start while root has no
//   unfinished calls.
// - The number of unfinished calls is limited (see running_calls.h). Beyond the limit, updates and
//   checks return kRetryLater, and `RunPeriodicTasks` returns immediately and does nothing. If a
//   call only reads something, the stub closes the connection. An empty reply would mislead the
//   client, for example by saying that no application is registered. `GetVersion` always works.
//
// `task_started` runs when a call is accepted. `task_ended` runs when the call has finished, even
// if its client has disconnected.
//
// Use the stub on the sequence of the service. The process must have a thread pool and an
// `IpcSupportThread`.
class UpdateServiceStub {
 public:
  // If `port` is valid, it must already have the name of the scope's service. Otherwise the stub
  // creates a port itself, as soon as no other process uses the name.
  UpdateServiceStub(base::scoped_refptr<UpdateService> service, UpdaterScope scope,
                    base::RepeatingClosure task_started, base::RepeatingClosure task_ended,
                    base::ScopedMachReceiveRight port = base::ScopedMachReceiveRight());
  ~UpdateServiceStub();

  // Prepares this process to exit, so that another one can take its place. Waits until these calls
  // have finished:
  //
  // - all calls of root and of this process's own user
  // - with `kAfterWaitingCalls`, all updates, checks and periodic tasks that are running or waiting
  // - with `kSoon`, an untrusted user's call that is running an installer or the periodic tasks
  //
  // Then runs `done`, which must delete the stub. The clients of all other calls lose their
  // connection. Their proxies then call the next background process. So untrusted peers can't
  // prevent the exit by calling again and again.
  void Retire(Retirement how, base::OnceClosure done);

 private:
  class Dispatch;

  const std::unique_ptr<Dispatch> dispatch_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_UPDATE_SERVICE_STUB_H_
