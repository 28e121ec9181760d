#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_CLIENT_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_CLIENT_H_

#include <stdint.h>

#include <optional>
#include <string_view>

namespace updater {

// Asks the privileged helper to install the System scope's updater from the browser's bundle at the
// absolute `browser_path`, to register the browser with it, and to hand the bundle to root. Blocks
// until that is done, and answers the `SystemSetupResult`.
//
// Nothing if there is no helper, if it refuses this program, or if it was just leaving. It removes
// itself a second after its last answer, whatever that was.
std::optional<int32_t> RequestSystemUpdaterSetup(std::string_view browser_path);

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_CLIENT_H_
