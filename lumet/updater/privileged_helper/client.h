#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_CLIENT_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_CLIENT_H_

#include <stdint.h>

#include <optional>
#include <string_view>

namespace updater {

// Asks the privileged helper to set up the updater of the System scope for the browser whose bundle
// lies at the absolute path `browser_path`. The helper installs the updater that the bundle
// contains, registers the browser with it, and makes root the owner of the bundle. Blocks until the
// helper has finished, and returns the `SystemSetupResult`.
//
// Returns std::nullopt if no helper is installed, or if the helper refuses this program because of
// its signature. Also returns std::nullopt while the helper removes itself from the machine, which
// it does one second after its last answer.
std::optional<int32_t> RequestSystemUpdaterSetup(std::string_view browser_path);

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_CLIENT_H_
