#include "lumet/updater/policy/policy_source.h"

#include <algorithm>
#include <limits>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/strings/string_util.h"

namespace updater {
namespace {

using base::Value;
using namespace policy_key;

// The kinds of values.

std::optional<Value> Text(const Value& value) {
  if (value.type() != Value::Type::kString) return std::nullopt;
  return value.Clone();
}

template <int... kAllowed>
std::optional<Value> OneOf(const Value& value) {
  if (((value != Value(kAllowed)) && ...)) return std::nullopt;
  return value.Clone();
}

std::optional<Value> Flag(const Value& value) {
  if (value.type() == Value::Type::kBoolean) return value.Clone();
  if (!OneOf<0, 1>(value)) return std::nullopt;
  return value.GetInt() == 1;
}

// Numbers too large for an int come as doubles. The largest int is thousands of years.
std::optional<Value> Minutes(const Value& value) {
  constexpr int kLongest = std::numeric_limits<int>::max();
  if (value.type() == Value::Type::kInteger && value.GetInt() >= 0) return value.Clone();
  const base::ValueView view(value);
  const double* const large = std::get_if<double>(&view.content());
  if (large && *large > kLongest) return kLongest;
  return std::nullopt;
}

std::optional<Value> Window(const Value& value) {
  constexpr struct {
    const char* key;
    int largest;
  } kFields[] = {{kStartHour, 23}, {kStartMinute, 59}, {kDuration, 24 * 60}};
  const Value::Dict* const given = value.GetIfDict();
  if (!given) return std::nullopt;
  Value::Dict window;
  for (const auto& [key, largest] : kFields) {
    const int number = given->FindInt(key).value_or(-1);
    if (number < 0 || number > largest) return std::nullopt;
    window.Set(key, number);
  }
  return window;
}

constexpr PolicyRule kMachinePolicies[] = {
    {kCheckPeriod, "LastCheckPeriod", Minutes},
    {kDownloadPreference, "DownloadPreference", Text},
    {kUpdatesSuppressed, "UpdatesSuppressedTimes", Window},
    {.key = kProxyMode, .name = kProxyMode, .read = Text, .is_of_proxy = true},
    {.key = kProxyServer, .name = kProxyServer, .read = Text, .is_of_proxy = true},
    {.key = kProxyPacUrl, .name = kProxyPacUrl, .read = Text, .is_of_proxy = true},
    {kInstallDefault, kInstallDefault, OneOf<0, 1, 4>},
    {kUpdateDefault, kUpdateDefault, OneOf<0, 1, 2, 3>},
};

constexpr PolicyRule kApplicationPolicies[] = {
    {.key = kInstall, .name = kInstall, .read = OneOf<0, 1, 4, 5>, .default_key = kInstallDefault},
    {.key = kUpdate, .name = kUpdate, .read = OneOf<0, 1, 2, 3>, .default_key = kUpdateDefault},
    {kTargetChannel, kTargetChannel, Text},
    {kTargetVersionPrefix, kTargetVersionPrefix, Text},
    {kRollback, kRollback, Flag},
    {kMajorRollout, kMajorRollout, OneOf<0, 1, 2>},
    {kMinorRollout, kMinorRollout, OneOf<0, 1, 2>},
};

// The value is left out of the log: it may hold a password.
void LogIgnored(const char* source, std::string_view fault, std::string_view key) {
  const std::string problem = base::StrCat({source, ": ignoring the ", fault, " policy ", key});
  LOG_IF(ERROR, base::IsNewInLog(problem)) << problem;
}

Value::Dict ValidOnes(const Value::Dict& settings, std::span<const PolicyRule> rules,
                      const char* source, std::string_view key_prefix) {
  Value::Dict policies;
  for (const PolicyRule& rule : rules) {
    const Value* const given = settings.Find(rule.key);
    if (!given) continue;
    if (std::optional<Value> value = rule.read(*given)) {
      policies.Set(rule.key, std::move(*value));
    } else {
      LogIgnored(source, "malformed", base::StrCat({key_prefix, rule.key}));
    }
  }
  // Whoever has misspelt a key would believe that it holds.
  for (const auto [key, value] : settings) {
    const bool is_known = key == kApplications || std::ranges::count(rules, key, &PolicyRule::key);
    if (!is_known) LogIgnored(source, "unknown", base::StrCat({key_prefix, key}));
  }
  return policies;
}

}  // namespace

std::span<const PolicyRule> MachinePolicies() { return kMachinePolicies; }
std::span<const PolicyRule> ApplicationPolicies() { return kApplicationPolicies; }

PolicySource::PolicySource(const char* name, const Value::Dict& settings)
    : name(name), policies(ValidOnes(settings, kMachinePolicies, name, "")) {
  const Value* const by_id = settings.Find(kApplications);
  if (!by_id) return;
  if (!by_id->GetIfDict()) {
    LogIgnored(name, "malformed", kApplications);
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
  entry->second = {ValidOnes(settings, kApplicationPolicies, name, base::StrCat({app_id, "/"})),
                   is_alias};
}

}  // namespace updater
