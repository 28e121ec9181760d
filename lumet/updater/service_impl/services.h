#ifndef LUMET_UPDATER_SERVICE_IMPL_SERVICES_H_
#define LUMET_UPDATER_SERVICE_IMPL_SERVICES_H_

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/maintenance/handle_inconsistent_apps_task.h"
#include "lumet/updater/service/update_service.h"
#include "lumet/updater/service/update_service_internal.h"
#include "lumet/updater/state/prefs.h"

// The services that a background process offers its clients. Which ones it offers depends on its
// version:
//
//   version              UpdateService               UpdateServiceInternal
//   the active version   MakeUpdateService           MakeInternalService
//   an older one         MakeInactiveUpdateService   MakeInactiveInternalService
//   a newer one          MakeInactiveUpdateService   MakeQualifyingInternalService
//
// A newer version offers `MakeInactiveInternalService` until a user has accepted the license
// agreement.
//
// A service must be used on the sequence that created it, and needs a thread pool. The services
// know nothing of IPC: the stubs in lumet/updater/ipc offer them to other processes.
namespace updater {

// Returns the service that does all the work, for the applications in the prefs of `config`. Most
// calls first import the registrations of the legacy updater, an older product, with
// `migrate_legacy_updaters`.
base::scoped_refptr<UpdateService> MakeUpdateService(base::scoped_refptr<Configurator> config,
                                                     LegacyMigration migrate_legacy_updaters);

// Returns a service that does nothing. Its functions return kInactive, -1 or an empty value.
base::scoped_refptr<UpdateService> MakeInactiveUpdateService();

// Returns a service for the active version. Its function `Run` calls `RunPeriodicTasks` of the
// `UpdateService` that `connect` returns, which is usually a proxy.
base::scoped_refptr<UpdateServiceInternal> MakeInternalService(
    base::RepeatingCallback<base::scoped_refptr<UpdateService>()> connect);

base::scoped_refptr<UpdateServiceInternal> MakeInactiveInternalService();

// Returns a service whose first `Run` tests whether this version works on this machine. The result
// is stored in `local_prefs`, and `config` must use the same prefs.
//
// The version has passed the test if its launcher can be started, and if it has updated the
// application `kQualificationAppId`, which it registers with version 0.1. So the update server must
// always offer a higher version of this application. If a policy turns off all periodic update
// checks, only the launcher is tested.
//
// If the test fails, `on_failed` runs before the callback of `Run`.
base::scoped_refptr<UpdateServiceInternal> MakeQualifyingInternalService(
    base::scoped_refptr<Configurator> config, base::scoped_refptr<LocalPrefs> local_prefs,
    LegacyMigration migrate_legacy_updaters, base::OnceClosure on_failed);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_SERVICES_H_
