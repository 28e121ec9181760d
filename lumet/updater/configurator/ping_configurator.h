#ifndef LUMET_UPDATER_CONFIGURATOR_PING_CONFIGURATOR_H_
#define LUMET_UPDATER_CONFIGURATOR_PING_CONFIGURATOR_H_

#include "base/memory/ref_counted.h"
#include "components/update_client/configurator/configurator.h"
#include "lumet/updater/settings/external_constants.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Returns a configurator for an `UpdateClient` that only sends pings. If the client does anything
// else, the process crashes. The configurator needs neither prefs nor policies, so it can be used
// on any sequence, and while another process has the global prefs open. `constants` must outlive
// the configurator.
base::scoped_refptr<update_client::Configurator> CreatePingConfigurator(
    const ExternalConstants& constants, UpdaterScope scope);

}  // namespace updater

#endif  // LUMET_UPDATER_CONFIGURATOR_PING_CONFIGURATOR_H_
