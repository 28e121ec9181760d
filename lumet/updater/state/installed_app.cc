#include "lumet/updater/state/installed_app.h"

#include "platform/property_list/property_list.h"

namespace updater {

std::string LookupString(const PropertyLocation& location, std::string fallback) {
  if (location.path.empty() || location.key.empty()) return fallback;
  const base::Value::Dict properties = platform::ReadPropertyListFile(location.path);
  const std::string* text = properties.FindString(location.key);
  return text ? *text : fallback;
}

base::Version LookupVersion(const PropertyLocation& location, base::Version fallback) {
  const base::Version version(LookupString(location, ""));
  return version.IsValid() ? version : fallback;
}

}  // namespace updater
