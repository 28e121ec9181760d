#include "lumet/updater/policy/usage_stats.h"

#include <stdlib.h>

#include <algorithm>
#include <string_view>

#include "base/diagnostics/logging.h"
#include "base/files/places.h"
#include "base/strings/string_util.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/bundle/with_timeout.h"
#include "lumet/updater/util/app_id.h"

namespace updater {

bool AnyAppAllowsUsageStats(UpdaterScope scope, const std::vector<std::string>& app_ids,
                            const std::optional<std::pair<std::string, std::string>>& provider) {
  if (!provider) {
    VLOG(2) << "Event logging disabled by absence of permission provider";
    return false;
  }
  const char* const passed_on = getenv("TARVEL_USAGE_STATS_ENABLED");
  if (passed_on && std::string_view(passed_on) == "1") return true;

  const bool is_registered = std::ranges::any_of(app_ids, [&](const std::string& id) {
    return base::EqualsCaseInsensitiveASCII(id, provider->first);
  });
  if (!is_registered || IsUpdaterOrCompanionOrHelperApp(provider->first)) return false;
  constexpr auto kSupport = base::StandardDirectory::kApplicationSupport;
  const base::FilePath support = scope == UpdaterScope::kSystem ? base::GetLocalDirectory(kSupport)
                                                                : base::GetUserDirectory(kSupport);
  // The folder may belong to an untrusted user, whose file system could block for ever. So it is
  // inspected with a timeout.
  const auto look = [](const base::FilePath& path) {
    return WalkTo(path) ? std::optional(true) : std::nullopt;
  };
  return !support.empty() &&
         InspectWithTimeout(support.Append(provider->second).Append("usage_stats_enabled"), look);
}

}  // namespace updater
