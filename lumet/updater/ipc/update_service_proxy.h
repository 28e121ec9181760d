#ifndef LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_
#define LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_

#include "base/core/time_delta.h"
#include "lumet/updater/service/update_service.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The `UpdateService` of a scope's active updater, for use in another process. That process needs
// the thread pool and a `ferry::IpcSupportThread`.
//
//   auto service = UpdateServiceProxyFerryImpl::Create(UpdaterScope::kSystem);
//   service->GetAppStates(BindOnce(&ShowApplications));
//
// 1. The first call connects, and has the launcher start a server if none runs. Further calls wait
//    for the same connection, and leave in their order.
// 2. The server carries the call out. Unless this process's effective user is the server's, it
//    refuses `RegisterApp`, `Install` and `RunInstaller` with kPermissionDenied, and ignores
//    `CancelInstalls`; and while that user has 64 unfinished operations, it answers further ones
//    with kRetryLater.
// 3. A call that got no connection, or lost it before its result, is made again, three times in
//    all. So it may be carried out more than once, and its states may begin anew.
// 4. After that the answer is an invalid version, an empty list, text or record, or else
//    kIPCConnectionFailed. Where no updater is installed this takes no time.
//
// Belongs to the sequence that made it, where callbacks run, never within the call. The caller may
// drop the proxy while calls are under way.
class UpdateServiceProxyFerryImpl : public UpdateService {
 public:
  // An attempt to connect lasts for `timeout` at most, and never for more than three minutes. Calls
  // themselves have no limit.
  static base::scoped_refptr<UpdateService> Create(
      UpdaterScope scope, base::TimeDelta timeout = base::TimeDelta::Max());
};

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_UPDATE_SERVICE_PROXY_H_
