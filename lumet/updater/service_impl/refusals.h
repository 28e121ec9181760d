#ifndef LUMET_UPDATER_SERVICE_IMPL_REFUSALS_H_
#define LUMET_UPDATER_SERVICE_IMPL_REFUSALS_H_

#include <string>

#include "components/update_client/model/errors.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service_impl/observer.h"

// Functions that end a call of the update service with an error. The functions that return a `bool`
// first check whether the call is allowed. If it isn't, they complete the call with an error and
// return true. Otherwise they return false, and the caller has to go on.
namespace updater {

// Refuses an invalid application ID. `action` is a verb for the log message, such as "install".
bool RefuseInvalidId(const char* action, const std::string& app_id,
                     UpdateService::Callback& callback);

// Refuses an install data index that is too long. Any user can choose the index, which is sent to
// the update server.
bool RefuseLongIndex(const std::string& app_id, const std::string& install_data_index,
                     UpdateService::Callback& callback);

// Refuses a check or an update if the application isn't registered, or if policies forbid the call.
bool RefuseUpdate(const Configurator& config, const std::string& app_id,
                  UpdateService_Priority priority, Observer& observer);

// Refuses an installation that policies forbid.
bool RefuseInstall(const Configurator& config, const std::string& app_id, Observer& observer);

// Completes a call with an error. The observer gets a state with `error` and then `result`, both in
// tasks of their own.
void Refuse(const std::string& app_id, const update_client::CategorizedError& error,
            UpdateService_Result result, Observer observer);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_REFUSALS_H_
