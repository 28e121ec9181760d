#include "lumet/updater/state/installed_app.h"

#include <errno.h>

#include "lumet/updater/bundle/aside.h"
#include "lumet/updater/bundle/path_walk.h"
#include "platform/property_list/property_list.h"

namespace updater {
namespace {

// What is found goes into the one request for all applications, and a server may refuse that for
// its size.
constexpr size_t kMaxTextSize = 1024;

}  // namespace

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
    if (text && text->size() <= kMaxTextSize) return text;
    errno = text ? EFBIG : ENODATA;
    return std::nullopt;
  };
  return LookAt(location.path, look).value_or(fallback);
}

base::Version LookupVersion(const PropertyLocation& location, base::Version fallback) {
  const base::Version version(LookupString(location, ""));
  return version.IsValid() ? version : fallback;
}

}  // namespace updater
