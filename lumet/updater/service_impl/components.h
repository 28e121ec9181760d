#ifndef LUMET_UPDATER_SERVICE_IMPL_COMPONENTS_H_
#define LUMET_UPDATER_SERVICE_IMPL_COMPONENTS_H_

#include <optional>
#include <string>

#include "components/update_client/model/znx_component.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service/records.h"

namespace updater {

// What the engine is asked for. Checks and updates heed the update policy, which says nothing about
// the two kinds of install. They are for applications that are still registered when their turn
// comes: an update may wait behind an install that is then cancelled, and must not make up for it.
enum class EngineCall { kCheck, kUpdate, kInstall, kForcedInstall };

// What a call says about all its applications.
struct ComponentOptions {
  bool is_foreground() const { return priority == UpdateService_Priority::kForeground; }
  bool is_install() const {
    return call == EngineCall::kInstall || call == EngineCall::kForcedInstall;
  }

  EngineCall call;
  UpdateService_Priority priority = UpdateService_Priority::kBackground;
  UpdateService_PolicySameVersionUpdate same_version_update =
      UpdateService_PolicySameVersionUpdate::kNotAllowed;
  // The installer gets the first, or else what the server holds under the second.
  std::string client_install_data = {};
  std::string install_data_index = {};
  // Whether the server is only asked, whatever policy would allow. Nothing on this platform says
  // that a connection is metered, which would be a reason.
  bool update_blocked = false;
};

// Describes applications to the engine, with their installers: from their registrations, from what
// their own files say, from policy and from `options`. For an install, an id that isn't registered
// gets the null version. One that policy doesn't let this call update is described as not to be
// updated.
update_client::ZnxDataCallback MakeComponentSource(base::scoped_refptr<Configurator> config,
                                                   ComponentOptions options);

// Whether an application with this update policy is left alone by a call of this priority.
bool IsUpdateRefused(std::optional<int> update_policy, UpdateService_Priority priority);

// Tells an installer of `app_id` whether usage statistics are allowed, which only those of the
// updater's own family get to know. The callback blocks, and may run on any thread.
base::RepeatingCallback<bool()> MakeUsageStatsConsent(const Configurator& config,
                                                      const std::string& app_id);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_COMPONENTS_H_
