#ifndef LUMET_UPDATER_SERVICE_IMPL_ENGINE_REPORTS_H_
#define LUMET_UPDATER_SERVICE_IMPL_ENGINE_REPORTS_H_

#include "components/update_client/update_client.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service_impl/observer.h"

// These functions convert the states and results of the update client into those of
// `UpdateService`.
namespace updater {

// Returns a callback for the update client. The callback converts each state and passes it to
// `on_state`, except states that `UpdateService` doesn't have. It also writes the prefs to the disk
// when an application reaches its last state.
update_client::ZnxStateChangeCallback MakeEngineStateCallback(
    base::scoped_refptr<Configurator> config, UpdateService::StateChangeCallback on_state);

update_client::UpdateClient::Callback MakeEngineCompletion(UpdateService::Callback on_result);

// Returns the last state that is reported for an application: kUpdated or, if `result` contains an
// error, kUpdateError.
UpdateState MakeFinalState(const std::string& app_id, const update_client::InstallerResult& result);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_ENGINE_REPORTS_H_
