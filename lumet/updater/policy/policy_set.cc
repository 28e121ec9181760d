#include "lumet/updater/policy/policy_set.h"

#include <algorithm>

#include "base/core/check.h"
#include "base/strings/string_util.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

using base::Value;

const PolicyRule& RuleOf(std::string_view key, std::span<const PolicyRule> rules) {
  const auto rule = std::ranges::find(rules, key, &PolicyRule::key);
  CHECK(rule != rules.end());
  return *rule;
}

bool SetsProxy(const PolicySource& source) {
  return std::ranges::any_of(MachinePolicies(), [&](const PolicyRule& rule) {
    return rule.is_of_proxy && source.policies.contains(rule.key);
  });
}

// "http://name:secret@host" becomes "http://name:***@host". The scheme may be missing, and the
// password may hold anything.
std::string WithoutPassword(std::string address) {
  const size_t end = address.rfind('@');
  size_t colon = address.find(':');
  if (colon < end && address.compare(colon, 3, "://") == 0) colon = address.find(':', colon + 1);
  if (end == std::string::npos || colon > end) return address;
  return address.replace(colon + 1, end - colon - 1, "***");
}

Value::Dict Describe(const PolicyRule& rule, const PolicySet::Policy& policy) {
  return Value::Dict()
      .Set("value",
           rule.is_of_proxy ? WithoutPassword(policy.value.GetString()) : policy.value.Clone())
      .Set("source", policy.source);
}

}  // namespace

std::optional<PolicySet::Policy> PolicySet::Find(std::string_view key) const {
  const bool is_of_proxy = RuleOf(key, MachinePolicies()).is_of_proxy;
  for (const PolicySource& source : sources_) {
    if (const Value* const value = source.policies.Find(key)) return Policy{*value, source.name};
    if (is_of_proxy && SetsProxy(source)) break;
  }
  return std::nullopt;
}

std::optional<PolicySet::Policy> PolicySet::FindForApp(std::string_view app_id,
                                                       std::string_view key) const {
  const std::string id = base::ToLowerASCII(app_id);
  const char* const default_key = RuleOf(key, ApplicationPolicies()).default_key;
  // Otherwise a policy against updates would keep out also the updaters that it allows.
  if (default_key && id == kQualificationAppId) return std::nullopt;
  for (const PolicySource& source : sources_) {
    if (const auto entry = source.applications.find(id); entry != source.applications.end()) {
      if (const Value* const value = entry->second.policies.Find(key))
        return Policy{*value, source.name, entry->second.is_alias};
    }
    if (const Value* const value = default_key ? source.policies.Find(default_key) : nullptr)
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
  for (const PolicyRule& rule : MachinePolicies())
    if (const auto policy = Find(rule.key))
      by_name.Set(rule.name, updater::Describe(rule, *policy));

  Value::Dict by_app_id;
  for (const std::string& id : AppIds()) {
    for (const PolicyRule& rule : ApplicationPolicies()) {
      if (const auto policy = FindForApp(id, rule.key); policy && !policy->is_by_alias)
        by_app_id.EnsureDict(id).Set(rule.name, updater::Describe(rule, *policy));
    }
  }
  return Value::Dict()
      .Set("policiesByName", std::move(by_name))
      .Set("policiesByAppId", std::move(by_app_id));
}

}  // namespace updater
