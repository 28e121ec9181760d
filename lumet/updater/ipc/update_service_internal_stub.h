#ifndef LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_STUB_H_
#define LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_STUB_H_

#include <memory>

#include "base/core/port_rights.h"
#include "base/functional/callback.h"
#include "base/functional/callback_helpers.h"
#include "lumet/updater/service/update_service_internal.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Like `UpdateServiceStub`, under the name of this build's version. Every user may make its calls,
// which only start what the wake job would start anyway; one with too many unfinished ones is
// answered without that.
class UpdateServiceInternalStub {
 public:
  // `on_outlived` is posted when a client comes after this program has been deleted. It is turned
  // away: it may mean the server of another installation, for which this one is to make room.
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
