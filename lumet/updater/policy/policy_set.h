#ifndef LUMET_UPDATER_POLICY_POLICY_SET_H_
#define LUMET_UPDATER_POLICY_POLICY_SET_H_

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/values/values.h"
#include "lumet/updater/policy/policy_rules.h"
#include "lumet/updater/policy/policy_source.h"

namespace updater {

// All sources as they were at one moment, and the rules by which one goes before another.
class PolicySet {
 public:
  // A policy that holds. Points into the set.
  struct Policy {
    const base::Value& value;
    const char* source;
    bool is_by_alias = false;
  };

  // The strongest source comes first.
  explicit PolicySet(std::vector<PolicySource> sources) : sources_(std::move(sources)) {}

  // The three keys of the proxy all come from the first source that sets one of them.
  std::optional<Policy> Find(policy::MachineRule rule) const;
  // A source's default for all applications goes before the next source's value for this one.
  std::optional<Policy> FindForApp(std::string_view app_id, policy::ApplicationRule rule) const;

  // The applications for which some source has an entry, in lower case.
  std::set<std::string> AppIds() const;

  // See `PolicyService::GetPolicyDictionary`.
  base::Value::Dict Describe() const;

 private:
  std::vector<PolicySource> sources_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_POLICY_SET_H_
