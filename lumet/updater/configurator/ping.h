#ifndef LUMET_UPDATER_CONFIGURATOR_PING_H_
#define LUMET_UPDATER_CONFIGURATOR_PING_H_

#include <stdint.h>

#include <string>

#include "base/values/version.h"
#include "components/update_client/model/znx_component.h"

// Helper functions and constants that describe applications and events to the update client.
namespace updater {

// The server type of every application that the updater passes to the update client. For
// applications of this type, `UpdateClient::SendPing` sends nothing and reports success.
inline constexpr auto kUpdaterServerType = update_client::UpdateServerType::kDefaultLegacy;

// The event types and event results that `PingParams` can contain.
inline constexpr int32_t kEventInstall = 2;
inline constexpr int32_t kEventUninstall = 4;
inline constexpr int32_t kEventFailed = 0;
inline constexpr int32_t kEventSucceeded = 1;

// Returns the description of an application for the update client, with the settings that are the
// same for all applications. `UpdateClient::SendPing` needs no other settings.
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
