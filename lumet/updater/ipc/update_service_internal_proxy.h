#ifndef LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_PROXY_H_
#define LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_PROXY_H_

#include "lumet/updater/service/update_service_internal.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The internal service of this build's version, as it is installed in the scope. It connects and
// tries again as update_service_proxy.h tells; a call that fails completes like any other.
base::scoped_refptr<UpdateServiceInternal> CreateUpdateServiceInternalProxy(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_PROXY_H_
