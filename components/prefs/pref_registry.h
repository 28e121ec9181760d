#ifndef COMPONENTS_PREFS_PREF_REGISTRY_H_
#define COMPONENTS_PREFS_PREF_REGISTRY_H_

#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "base/memory/ref_counted.h"
#include "base/time/time.h"
#include "base/values/values.h"
#include "components/prefs/json_pref_store.h"

namespace prefs {

// The preferences that a program knows, with their types and default values. All preferences must
// be registered before the first `PrefService` uses the registry.
//
//   registry->RegisterPref("server_starts", 0);
//   registry->RegisterPref("apps", base::Value::Dict());
class PrefRegistry : public base::RefCounted<PrefRegistry> {
 public:
  struct Preference {
    // The value that the preference has as long as none is stored. It also determines the type of
    // the preference.
    base::Value default_value;
    PrefWrite write = PrefWrite::kSoon;
    bool is_time = false;
  };

  // Registers the preference with the dotted path `path`, or replaces an earlier registration.
  // `default_value` must not be null.
  void RegisterPref(std::string_view path, base::Value default_value,
                    PrefWrite write = PrefWrite::kSoon);
  void RegisterTimePref(std::string_view path, base::Time default_value = base::Time(),
                        PrefWrite write = PrefWrite::kSoon);

  // Returns null if no preference is registered for `path`.
  const Preference* Find(std::string_view path) const;

 private:
  friend class base::RefCounted<PrefRegistry>;
  ~PrefRegistry() = default;

  std::map<std::string, Preference, std::less<>> preferences_;
};

}  // namespace prefs

#endif  // COMPONENTS_PREFS_PREF_REGISTRY_H_
