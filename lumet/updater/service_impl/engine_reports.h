#ifndef LUMET_UPDATER_SERVICE_IMPL_ENGINE_REPORTS_H_
#define LUMET_UPDATER_SERVICE_IMPL_ENGINE_REPORTS_H_

#include "components/update_client/update_client.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service_impl/observer.h"

// Turns what the engine reports into what the service's callers hear.
namespace updater {

// Has the prefs written when an application has reached a final state, and leaves out states that
// the service has no name for.
update_client::ZnxStateChangeCallback MakeEngineStateCallback(
    base::scoped_refptr<Configurator> config, UpdateService::StateChangeCallback on_state);

update_client::UpdateClient::Callback MakeEngineCompletion(UpdateService::Callback on_result);

// What an application's installer leaves, or an error that came before it.
UpdateState MakeFinalState(const std::string& app_id, const update_client::InstallerResult& result);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_ENGINE_REPORTS_H_
