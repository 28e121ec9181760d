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

// The policies of all sources, as they were when the sources were last read. Decides which source
// takes precedence for each policy.
class PolicySet {
 public:
  // A policy that is in effect. `value` belongs to the `PolicySet`.
  struct Policy {
    const base::Value& value;
    const char* source;
    bool is_by_alias = false;
  };

  // Earlier sources take precedence over later ones.
  explicit PolicySet(std::vector<PolicySource> sources) : sources_(std::move(sources)) {}

  // Returns the policy's value from the first source that sets this policy. The three policies
  // about the proxy are exceptions: they are all taken from the first source that sets one of them.
  std::optional<Policy> Find(policy::MachineRule rule) const;
  // Returns the policy that applies to this application. Takes it from the first source that sets
  // this policy or its default for all applications. So a default in one source takes precedence
  // over the application's own setting in a later source.
  std::optional<Policy> FindForApp(std::string_view app_id, policy::ApplicationRule rule) const;

  // Returns the IDs of all applications that have their own settings in any source. The IDs are in
  // lower case.
  std::set<std::string> AppIds() const;

  // Returns the dictionary that `PolicyService::GetPolicyDictionary` describes.
  base::Value::Dict Describe() const;

 private:
  std::vector<PolicySource> sources_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_POLICY_SET_H_
