/*
 * Keeps the registered preferences in a map by dotted path, where a second registration replaces
 * the first, and finds them again.
 */
#include "components/prefs/pref_registry.h"

#include <utility>

namespace prefs {

void PrefRegistry::RegisterPref(std::string_view path, base::Value default_value, PrefWrite write) {
  CHECK(default_value.type() != base::Value::Type::kNone);
  preferences_[std::string(path)] = {std::move(default_value), write};
}

void PrefRegistry::RegisterTimePref(std::string_view path, base::Time default_value,
                                    PrefWrite write) {
  // A time is stored as its internal 64-bit number, and `is_time` tells it from other such values.
  preferences_[std::string(path)] = {base::Int64ToValue(default_value.ToInternalValue()), write,
                                     /*is_time=*/true};
}

const PrefRegistry::Preference* PrefRegistry::Find(std::string_view path) const {
  const auto found = preferences_.find(path);
  return found == preferences_.end() ? nullptr : &found->second;
}

}  // namespace prefs
