#include "lumet/updater/state/installed_app.h"

#include "platform/property_list/property_list.h"

namespace updater {

std::string LookupString(const PropertyLocation& location, std::string fallback) {
  return platform::ReadValueFromPlist(location.path, location.key).value_or(fallback);
}

base::Version LookupVersion(const PropertyLocation& location, base::Version fallback) {
  const base::Version version(LookupString(location, ""));
  return version.IsValid() ? version : fallback;
}

}  // namespace updater
