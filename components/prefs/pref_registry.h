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

// The preferences that a program has, with their types and defaults. Complete before the first
// `PrefService` is made of it.
//
//   registry->RegisterPref("server_starts", 0);
//   registry->RegisterPref("apps", base::Value::Dict());
class PrefRegistry : public base::RefCounted<PrefRegistry> {
 public:
  struct Preference {
    // Also says which type the preference has.
    base::Value default_value;
    PrefWrite write = PrefWrite::kSoon;
    bool is_time = false;
  };

  // `path` is a dotted path. Of several registrations the last one counts. The default is not null.
  void RegisterPref(std::string_view path, base::Value default_value,
                    PrefWrite write = PrefWrite::kSoon);
  void RegisterTimePref(std::string_view path, base::Time default_value = base::Time(),
                        PrefWrite write = PrefWrite::kSoon);

  // Null when it isn't registered.
  const Preference* Find(std::string_view path) const;

 private:
  friend class base::RefCounted<PrefRegistry>;
  ~PrefRegistry() = default;

  std::map<std::string, Preference, std::less<>> preferences_;
};

}  // namespace prefs

#endif  // COMPONENTS_PREFS_PREF_REGISTRY_H_
