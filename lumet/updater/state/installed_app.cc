#include "lumet/updater/state/installed_app.h"

#include <errno.h>

#include "lumet/updater/bundle/aside.h"
#include "lumet/updater/bundle/path_walk.h"
#include "platform/property_list/property_list.h"

namespace updater {

bool IsWithinReach(const base::FilePath& existence_checker_path) {
  const auto look = [](const base::FilePath& path) {
    return WalkTo(path) || errno != ELOOP ? std::optional(true) : std::nullopt;
  };
  return existence_checker_path.empty() || LookAt(existence_checker_path, look);
}

std::string LookupString(const PropertyLocation& location, std::string fallback) {
  if (location.path.empty() || location.key.empty()) return fallback;
  const auto look = [key = location.key](const base::FilePath& path) -> std::optional<std::string> {
    const std::optional<TreeEntry> file = WalkTo(path, LastLink::kFollow);
    if (!file) return std::nullopt;
    auto text = platform::ReadValueFromPlist(base::FilePath(file->Path()), key);
    if (!text) errno = ENODATA;
    return text;
  };
  return LookAt(location.path, look).value_or(fallback);
}

base::Version LookupVersion(const PropertyLocation& location, base::Version fallback) {
  const base::Version version(LookupString(location, ""));
  return version.IsValid() ? version : fallback;
}

}  // namespace updater
