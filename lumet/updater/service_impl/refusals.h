#ifndef LUMET_UPDATER_SERVICE_IMPL_REFUSALS_H_
#define LUMET_UPDATER_SERVICE_IMPL_REFUSALS_H_

#include <string>

#include "components/update_client/model/errors.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service_impl/observer.h"

// Why a call doesn't go on. Where the functions that answer a bool answer true, they have completed
// it.
namespace updater {

// `action` is for the log.
bool RefuseInvalidId(const char* action, const std::string& app_id,
                     UpdateService::Callback& callback);

// Every user may name an index, which would go into the log, the history and a request.
bool RefuseLongIndex(const std::string& app_id, const std::string& install_data_index,
                     UpdateService::Callback& callback);

// What isn't registered, and what policy keeps this call from updating.
bool RefuseUpdate(const Configurator& config, const std::string& app_id,
                  UpdateService_Priority priority, Observer& observer);

// What policy forbids.
bool RefuseInstall(const Configurator& config, const std::string& app_id, Observer& observer);

// The application's only state is this error.
void Refuse(const std::string& app_id, const update_client::CategorizedError& error,
            UpdateService_Result result, Observer observer);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_REFUSALS_H_
