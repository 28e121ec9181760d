#ifndef LUMET_UPDATER_POLICY_USAGE_STATS_H_
#define LUMET_UPDATER_POLICY_USAGE_STATS_H_

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "lumet/updater/util/scope.h"

namespace updater {

// Returns whether the user has allowed usage statistics. The updater never asks the user itself,
// but relies on another application. `provider` contains the ID of this application, and the name
// of its folder in the scope's "Library/Application Support". Returns true in two cases:
//
// - The environment variable TARVEL_USAGE_STATS_ENABLED is "1". An installer sets it if the user
//   has agreed.
// - The provider is one of the registered `app_ids`, and has created the file "usage_stats_enabled"
//   in its folder.
//
// Always returns false if there is no `provider`. Blocks.
bool AnyAppAllowsUsageStats(UpdaterScope scope, const std::vector<std::string>& app_ids,
                            const std::optional<std::pair<std::string, std::string>>& provider);

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_USAGE_STATS_H_
