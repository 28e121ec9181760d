#include "lumet/updater/policy/policy_set.h"

#include <algorithm>

#include "base/strings/string_util.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

using base::Value;

bool SetsProxy(const PolicySource& source) {
  return std::ranges::any_of(policy::kMachinePolicies, [&](const policy::Rule& rule) {
    return rule.is_of_proxy && source.policies.contains(rule.key);
  });
}

// Hides the password in a proxy's address: "http://name:secret@host" becomes
// "http://name:***@host". The address may lack the scheme, and the password may contain any
// character.
std::string WithoutPassword(std::string address) {
  const size_t end = address.rfind('@');
  size_t colon = address.find(':');
  if (colon < end && address.compare(colon, 3, "://") == 0) colon = address.find(':', colon + 1);
  if (end == std::string::npos || colon > end) return address;
  return address.replace(colon + 1, end - colon - 1, "***");
}

Value::Dict Describe(const policy::Rule& rule, const PolicySet::Policy& policy) {
  return Value::Dict()
      .Set("value",
           rule.is_of_proxy ? WithoutPassword(policy.value.GetString()) : policy.value.Clone())
      .Set("source", policy.source);
}

}  // namespace

std::optional<PolicySet::Policy> PolicySet::Find(policy::MachineRule rule) const {
  for (const PolicySource& source : sources_) {
    if (const Value* const value = source.policies.Find(rule->key))
      return Policy{*value, source.name};
    if (rule->is_of_proxy && SetsProxy(source)) break;
  }
  return std::nullopt;
}

std::optional<PolicySet::Policy> PolicySet::FindForApp(std::string_view app_id,
                                                       policy::ApplicationRule rule) const {
  const std::string id = base::ToLowerASCII(app_id);
  // The install and update policies don't apply to the qualification application, which a new
  // version of the updater updates as a self-test. Otherwise this test would fail if a policy
  // forbids all updates, even if another policy allows updates of the updater itself.
  if (rule->default_key && id == kQualificationAppId) return std::nullopt;
  for (const PolicySource& source : sources_) {
    if (const auto entry = source.applications.find(id); entry != source.applications.end()) {
      if (const Value* const value = entry->second.policies.Find(rule->key))
        return Policy{*value, source.name, entry->second.is_alias};
    }
    if (!rule->default_key) continue;
    if (const Value* const value = source.policies.Find(rule->default_key))
      return Policy{*value, source.name};
  }
  return std::nullopt;
}

std::set<std::string> PolicySet::AppIds() const {
  std::set<std::string> ids;
  for (const PolicySource& source : sources_) {
    for (const auto& [id, entry] : source.applications)
      if (!entry.is_alias) ids.insert(id);
  }
  return ids;
}

Value::Dict PolicySet::Describe() const {
  Value::Dict by_name;
  for (const policy::Rule& rule : policy::kMachinePolicies)
    if (const auto policy = Find(rule)) by_name.Set(rule.name, updater::Describe(rule, *policy));

  Value::Dict by_app_id;
  for (const std::string& id : AppIds()) {
    for (const policy::Rule& rule : policy::kApplicationPolicies) {
      if (const auto policy = FindForApp(id, rule); policy && !policy->is_by_alias)
        by_app_id.EnsureDict(id).Set(rule.name, updater::Describe(rule, *policy));
    }
  }
  return Value::Dict()
      .Set("policiesByName", std::move(by_name))
      .Set("policiesByAppId", std::move(by_app_id));
}

}  // namespace updater
