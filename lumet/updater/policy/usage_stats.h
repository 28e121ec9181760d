#ifndef LUMET_UPDATER_POLICY_USAGE_STATS_H_
#define LUMET_UPDATER_POLICY_USAGE_STATS_H_

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "lumet/updater/util/scope.h"

namespace updater {

// Whether the user has agreed to usage statistics. The updater asks nobody itself: `provider` is
// the id of the application that does, and the name of its folder in the scope's
// "Library/Application Support". Without one the answer is no. With one it is yes when an installer
// has passed the consent on in the environment, or when that application is among the registered
// `app_ids` and has left the file "usage_stats_enabled" in its folder. Blocks.
bool AnyAppAllowsUsageStats(UpdaterScope scope, const std::vector<std::string>& app_ids,
                            const std::optional<std::pair<std::string, std::string>>& provider);

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_USAGE_STATS_H_
