#ifndef LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_PROXY_H_
#define LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_PROXY_H_

#include "lumet/updater/service/update_service_internal.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Returns a proxy for the internal service of the installed updater that has the same version as
// this program. Like `UpdateServiceProxyFerryImpl`, the proxy connects when it is called, and makes
// up to three attempts. If all attempts fail, the callback runs as if the call had succeeded.
base::scoped_refptr<UpdateServiceInternal> CreateUpdateServiceInternalProxy(UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_IPC_UPDATE_SERVICE_INTERNAL_PROXY_H_
