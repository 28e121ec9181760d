#include "lumet/updater/policy/policy_source.h"

#include <algorithm>
#include <optional>
#include <span>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/strings/string_util.h"
#include "lumet/updater/policy/policy_rules.h"

namespace updater {
namespace {

using base::Value;

// Doesn't log the policy's value, since it may contain a password.
void LogIgnored(const char* source, std::string_view fault, std::string_view key) {
  const std::string problem = base::StrCat({source, ": ignoring the ", fault, " policy ", key});
  LOG_IF(ERROR, base::IsNewInLog(problem)) << problem;
}

Value::Dict ValidOnes(const Value::Dict& settings, std::span<const policy::Rule> rules,
                      const char* source, std::string_view key_prefix) {
  Value::Dict policies;
  for (const policy::Rule& rule : rules) {
    const Value* const given = settings.Find(rule.key);
    if (!given) continue;
    if (std::optional<Value> value = rule.read(*given)) {
      policies.Set(rule.key, std::move(*value));
    } else {
      LogIgnored(source, "malformed", base::StrCat({key_prefix, rule.key}));
    }
  }
  // Logs unknown keys. Otherwise an administrator who has mistyped a key would believe that the
  // policy is in effect.
  for (const auto [key, value] : settings) {
    const bool is_known =
        key == policy::kApplications || std::ranges::count(rules, key, &policy::Rule::key);
    if (!is_known) LogIgnored(source, "unknown", base::StrCat({key_prefix, key}));
  }
  return policies;
}

}  // namespace

PolicySource::PolicySource(const char* name, const Value::Dict& settings)
    : name(name), policies(ValidOnes(settings, policy::kMachinePolicies, name, "")) {
  const Value* const by_id = settings.Find(policy::kApplications);
  if (!by_id) return;
  if (!by_id->GetIfDict()) {
    LogIgnored(name, "malformed", policy::kApplications);
    return;
  }
  for (const auto [app_id, entry] : by_id->GetDict()) {
    if (entry.GetIfDict()) {
      AddApplication(app_id, entry.GetDict(), /*is_alias=*/false);
    } else {
      LogIgnored(name, "malformed", app_id);
    }
  }
}

void PolicySource::AddApplication(std::string_view app_id, const Value::Dict& settings,
                                  bool is_alias) {
  const auto [entry, is_first] = applications.try_emplace(base::ToLowerASCII(app_id));
  if (!is_first) return;
  entry->second = {
      ValidOnes(settings, policy::kApplicationPolicies, name, base::StrCat({app_id, "/"})),
      is_alias};
}

}  // namespace updater
