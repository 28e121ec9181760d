#ifndef LUMET_UPDATER_SERVICE_IMPL_RECORDED_CALL_H_
#define LUMET_UPDATER_SERVICE_IMPL_RECORDED_CALL_H_

#include <string>
#include <vector>

#include "lumet/updater/service_impl/observer.h"
#include "lumet/updater/state/persisted_data.h"

// These functions write the start of a call to the event history. They return an observer that
// passes everything on to `caller`, and writes the end of the call before it passes on the result.
namespace updater {

// Writes one START and one END event for each application. If some applications couldn't be
// updated, logs a single warning for all of them.
Observer RecordUpdate(const std::vector<std::string>& app_ids, UpdateService_Priority priority,
                      Observer caller);

// Writes one START and one END event. The END event contains the errors of all states, and the
// version that is registered at the end.
Observer RecordInstall(const std::string& app_id, base::scoped_refptr<PersistedData> persisted_data,
                       Observer caller);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_RECORDED_CALL_H_
