#ifndef LUMET_UPDATER_POLICY_POLICY_SOURCE_H_
#define LUMET_UPDATER_POLICY_POLICY_SOURCE_H_

#include <map>
#include <string>
#include <string_view>

#include "base/values/values.h"

namespace updater {

// The policies that one source sets. Every value in it is of the right type and in range.
struct PolicySource {
  struct Application {
    base::Value::Dict policies;
    // The entry is listed under another id, and only answers for this one as well.
    bool is_alias = false;
  };

  // Takes what is valid in `settings`, and logs the keys of what is not or isn't known.
  PolicySource(const char* name, const base::Value::Dict& settings);

  // The same for the settings of one application, unless the source has some for it already.
  void AddApplication(std::string_view app_id, const base::Value::Dict& settings, bool is_alias);

  const char* name;  // A literal.
  base::Value::Dict policies;
  std::map<std::string, Application> applications;  // By id in lower case.
};

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_POLICY_SOURCE_H_
