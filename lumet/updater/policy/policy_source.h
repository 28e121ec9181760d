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
    // The cloud can list an application under two IDs. True for the entry of the second ID. This
    // entry is used to look up policies, but left out of lists of applications.
    bool is_alias = false;
  };

  // Copies the valid policies from `settings`. Logs the keys of policies that are invalid or
  // unknown.
  PolicySource(const char* name, const base::Value::Dict& settings);

  // Does the same with the settings of one application. Does nothing if this source already has
  // settings for it.
  void AddApplication(std::string_view app_id, const base::Value::Dict& settings, bool is_alias);

  const char* name;  // Must be a string literal.
  base::Value::Dict policies;
  std::map<std::string, Application> applications;  // The keys are IDs in lower case.
};

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_POLICY_SOURCE_H_
