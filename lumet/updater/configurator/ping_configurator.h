#ifndef LUMET_UPDATER_CONFIGURATOR_PING_CONFIGURATOR_H_
#define LUMET_UPDATER_CONFIGURATOR_PING_CONFIGURATOR_H_

#include "base/memory/ref_counted.h"
#include "components/update_client/configurator/configurator.h"
#include "lumet/updater/settings/external_constants.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// A configurator for an `UpdateClient` that only sends pings; anything else ends the process. It
// needs neither prefs nor policies, and so can be had on any sequence and while another process
// holds the global prefs. `constants` live longer.
base::scoped_refptr<update_client::Configurator> CreatePingConfigurator(
    const ExternalConstants& constants, UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_CONFIGURATOR_PING_CONFIGURATOR_H_
