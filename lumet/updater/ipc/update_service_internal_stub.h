#ifndef LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_STUB_H_
#define LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_STUB_H_

#include <memory>

#include "base/core/port_rights.h"
#include "base/functional/callback.h"
#include "base/functional/callback_helpers.h"
#include "lumet/updater/service/update_service_internal.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Offers an `UpdateServiceInternal` to other processes, in the same way as `UpdateServiceStub`
// offers an `UpdateService`. The port's name contains the version of this program, so that each
// installed version can be called.
//
// All users may call this service: the calls only start what the hourly job starts anyway. If an
// untrusted user has too many unfinished calls, further calls return immediately and do nothing.
class UpdateServiceInternalStub {
 public:
  // `on_outlived` is posted when a client connects after this program's file has been deleted. The
  // stub refuses the client, and `on_outlived` must end this process. The same version of the
  // updater may have been installed again in the meantime, but its background process can only use
  // the port's name once this process has exited.
  UpdateServiceInternalStub(base::scoped_refptr<UpdateServiceInternal> service, UpdaterScope scope,
                            base::RepeatingClosure task_started, base::RepeatingClosure task_ended,
                            base::ScopedMachReceiveRight port = base::ScopedMachReceiveRight(),
                            base::RepeatingClosure on_outlived = base::DoNothing());
  ~UpdateServiceInternalStub();

  void Retire(base::OnceClosure done);

 private:
  class Dispatch;

  const std::unique_ptr<Dispatch> dispatch_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_STUB_H_
