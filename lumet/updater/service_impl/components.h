#ifndef LUMET_UPDATER_SERVICE_IMPL_COMPONENTS_H_
#define LUMET_UPDATER_SERVICE_IMPL_COMPONENTS_H_

#include <optional>
#include <string>

#include "components/update_client/model/znx_component.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service/records.h"

namespace updater {

// What the update client is asked to do. Policies demand a `kForcedInstall`, callers an `kInstall`.
//
// The policies for updates apply to checks and updates, but not to installations. Checks and
// updates also skip applications that aren't registered any more when they start. Otherwise an
// update that has waited for an installation would install the application although the
// installation was cancelled.
enum class EngineCall { kCheck, kUpdate, kInstall, kForcedInstall };

// The options of a call. They are the same for all its applications.
struct ComponentOptions {
  bool is_foreground() const { return priority == UpdateService_Priority::kForeground; }
  bool is_install() const {
    return call == EngineCall::kInstall || call == EngineCall::kForcedInstall;
  }

  EngineCall call;
  UpdateService_Priority priority = UpdateService_Priority::kBackground;
  UpdateService_PolicySameVersionUpdate same_version_update =
      UpdateService_PolicySameVersionUpdate::kNotAllowed;
  // The installer gets `client_install_data`. If that is empty, it gets the text that
  // `install_data_index` selects on the update server.
  std::string client_install_data = {};
  std::string install_data_index = {};
  // Whether updates are only looked for, but not installed, even if policies allow them. This is
  // meant for metered connections. It is only set in tests, since this platform can't tell whether
  // a connection is metered.
  bool update_blocked = false;
};

// Returns the callback that describes applications to the update client and provides their
// installers. A description combines the registered values, the values in the application's own
// property lists, the policies and `options`.
//
// If an application that should be installed isn't registered, its version is the null version. If
// policies forbid an update, the description says so in `updates_enabled`.
update_client::ZnxDataCallback MakeComponentSource(base::scoped_refptr<Configurator> config,
                                                   ComponentOptions options);

// Returns whether the policy `update_policy` forbids updates with this priority.
bool IsUpdateRefused(std::optional<int> update_policy, UpdateService_Priority priority);

// Returns a function that tells the installer of `app_id` whether usage statistics are allowed. It
// always returns false unless the application is the updater or the enterprise companion. It
// blocks, and is thread-safe.
base::RepeatingCallback<bool()> MakeUsageStatsConsent(const Configurator& config,
                                                      const std::string& app_id);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_COMPONENTS_H_
