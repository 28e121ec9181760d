#ifndef LUMET_UPDATER_SERVICE_IMPL_RECORDED_CALL_H_
#define LUMET_UPDATER_SERVICE_IMPL_RECORDED_CALL_H_

#include <string>
#include <vector>

#include "lumet/updater/service_impl/observer.h"
#include "lumet/updater/state/persisted_data.h"

// These write the start of a call to the history. They return an observer that passes everything on
// to `caller`, and writes the end just before the result.
namespace updater {

// One pair of events for each of the ids. If any could not be updated, one line of the log says so.
Observer RecordUpdate(const std::vector<std::string>& app_ids, UpdateService_Priority priority,
                      Observer caller);

// The end has the errors of all states, and the version that is registered by then.
Observer RecordInstall(const std::string& app_id, base::scoped_refptr<PersistedData> persisted_data,
                       Observer caller);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_RECORDED_CALL_H_
