#ifndef LUMET_UPDATER_CONFIGURATOR_PING_H_
#define LUMET_UPDATER_CONFIGURATOR_PING_H_

#include <stdint.h>

#include <string>

#include "base/values/version.h"
#include "components/update_client/model/znx_component.h"

// Helper functions and constants that describe applications and events to the update client.
namespace updater {

// The type of update server that all components of the updater have. The update client never sends
// pings to servers of this type: for these components, `UpdateClient::SendPing` sends nothing and
// reports success.
inline constexpr auto kUpdaterServerType = update_client::UpdateServerType::kDefaultLegacy;

// The event types and event results that `PingParams` can contain.
inline constexpr int32_t kEventInstall = 2;
inline constexpr int32_t kEventUninstall = 4;
inline constexpr int32_t kEventFailed = 0;
inline constexpr int32_t kEventSucceeded = 1;

// Returns a component with the settings that all components of the updater have in common. A ping
// needs no further settings.
inline update_client::ZnxComponent MakeBareComponent(const std::string& app_id,
                                                     const base::Version& version) {
  update_client::ZnxComponent component;
  component.app_id = app_id;
  component.version = version;
  component.requires_network_encryption = false;
  component.server_type = kUpdaterServerType;
  return component;
}

}  // namespace updater

#endif  // LUMET_UPDATER_CONFIGURATOR_PING_H_
