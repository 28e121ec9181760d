#ifndef LUMET_UPDATER_SERVICE_IMPL_COMPONENTS_H_
#define LUMET_UPDATER_SERVICE_IMPL_COMPONENTS_H_

#include <optional>
#include <string>

#include "components/update_client/model/znx_component.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/service/records.h"

namespace updater {

// What the update client is asked to do. A caller has requested a `kInstall`, and a policy demands
// a `kForcedInstall`.
//
// `kCheck` and `kUpdate` follow the policies for updates, and skip applications that aren't
// registered when the work starts. For example, an installation may be cancelled, which removes its
// registration, while an update of the same application is waiting. Then this update must not
// install the application after all.
enum class EngineCall { kCheck, kUpdate, kInstall, kForcedInstall };

// The options of a call. If the call is about several applications, they all have the same options.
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
  // If true, the update client only looks for updates, and doesn't install them even if policies
  // allow that. This is meant for metered connections. Only tests set this value, since this
  // platform can't tell whether a connection is metered.
  bool update_blocked = false;
};

// Returns the callback that describes applications to the update client and provides their
// installers. A description combines the registered values, the values in the application's own
// property lists, the policies and `options`.
//
// If an application isn't registered yet, because it is being installed, its version is 0.0.0.0. If
// policies forbid an update, `updates_enabled` is false in the description. An update that would
// install the application for the first time must be allowed as an installation, too.
update_client::ZnxDataCallback MakeComponentSource(base::scoped_refptr<Configurator> config,
                                                   ComponentOptions options);

// Returns whether the policy `update_policy` forbids updates with this priority.
bool IsUpdateRefused(std::optional<int> update_policy, UpdateService_Priority priority);

// Returns whether policies forbid installing the application in the updater's scope.
bool IsInstallRefused(const Configurator& config, const std::string& app_id);

// Returns a function that tells the installer of `app_id` whether usage statistics are allowed. For
// all applications other than the updater and the enterprise companion, the function always returns
// false. The function is thread-safe and may block.
base::RepeatingCallback<bool()> MakeUsageStatsConsent(const Configurator& config,
                                                      const std::string& app_id);

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_COMPONENTS_H_
