#ifndef LUMET_UPDATER_SERVICE_IMPL_SERVICES_H_
#define LUMET_UPDATER_SERVICE_IMPL_SERVICES_H_

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/maintenance/handle_inconsistent_apps_task.h"
#include "lumet/updater/service/update_service.h"
#include "lumet/updater/service/update_service_internal.h"
#include "lumet/updater/state/prefs.h"

// What a server offers its clients, by how its version stands to the active one of its scope:
//
//                  UpdateService               UpdateServiceInternal
//   the active     MakeUpdateService           MakeInternalService
//   an older one   MakeInactiveUpdateService   MakeInactiveInternalService
//   a newer one    MakeInactiveUpdateService   MakeQualifyingInternalService
//
// All belong to the calling sequence and need the thread pool. None knows how calls reach it.
namespace updater {

// Does the work, for the applications in `config`'s prefs. Most calls begin by importing what
// `migrate_legacy_updaters` finds.
base::scoped_refptr<UpdateService> MakeUpdateService(base::scoped_refptr<Configurator> config,
                                                     LegacyMigration migrate_legacy_updaters);

base::scoped_refptr<UpdateService> MakeInactiveUpdateService();

// Each `Run` asks `connect` for a client of the scope's `UpdateService`, and has it run the
// periodic tasks.
base::scoped_refptr<UpdateServiceInternal> MakeInternalService(
    base::RepeatingCallback<base::scoped_refptr<UpdateService>()> connect);

base::scoped_refptr<UpdateServiceInternal> MakeInactiveInternalService();

// The first `Run` tries whether this version works on this machine, and leaves the outcome in
// `local_prefs`, over which `config` is made. It has qualified when its launcher starts and it has
// updated `kQualificationAppId` from "0.1" to something higher, which the update server therefore
// has to offer. Where policy forbids periodic checks the launcher is enough. Otherwise `on_failed`
// runs before `Run` answers.
base::scoped_refptr<UpdateServiceInternal> MakeQualifyingInternalService(
    base::scoped_refptr<Configurator> config, base::scoped_refptr<LocalPrefs> local_prefs,
    LegacyMigration migrate_legacy_updaters, base::OnceClosure on_failed);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_SERVICES_H_
