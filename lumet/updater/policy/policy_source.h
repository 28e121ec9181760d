#ifndef LUMET_UPDATER_POLICY_POLICY_SOURCE_H_
#define LUMET_UPDATER_POLICY_POLICY_SOURCE_H_

#include <map>
#include <string>
#include <string_view>

#include "base/values/values.h"

namespace updater {

// The policies that one source sets, such as the managed preferences. All values have the right
// type and are in the allowed range.
struct PolicySource {
  struct Application {
    base::Value::Dict policies;
    // Whether this is the entry for the application's second ID. The cloud can list an application
    // under two IDs. Policies can be looked up by both IDs, but lists of applications only contain
    // the first one.
    bool is_alias = false;
  };

  // Copies the valid policies from `settings`. Logs the keys of policies that are invalid or
  // unknown.
  PolicySource(const char* name, const base::Value::Dict& settings);

  // Adds the valid policies from `settings` for one application, and logs the keys of the others.
  // Does nothing if this source already has settings for this application.
  void AddApplication(std::string_view app_id, const base::Value::Dict& settings, bool is_alias);

  const char* name;  // Must be a string literal.
  base::Value::Dict policies;
  std::map<std::string, Application> applications;  // The keys are IDs in lower case.
};

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_POLICY_SOURCE_H_
