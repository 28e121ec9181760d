#ifndef LUMET_UPDATER_CONFIGURATOR_PING_H_
#define LUMET_UPDATER_CONFIGURATOR_PING_H_

#include <stdint.h>

#include <string>

#include "base/values/version.h"
#include "components/update_client/model/znx_component.h"

// How the updater presents applications and their events to the engine.
namespace updater {

// The server for everything that the updater does. The engine sends no pings to it.
inline constexpr auto kUpdaterServerType = update_client::UpdateServerType::kDefaultLegacy;

// The event types and results of `PingParams`.
inline constexpr int32_t kEventInstall = 2;
inline constexpr int32_t kEventUninstall = 4;
inline constexpr int32_t kEventFailed = 0;
inline constexpr int32_t kEventSucceeded = 1;

// What every component of the updater begins with, and all that a ping needs.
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
