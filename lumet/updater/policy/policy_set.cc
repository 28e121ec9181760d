#include "lumet/updater/policy/policy_set.h"

#include <algorithm>

#include "base/strings/string_util.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

using base::Value;
using namespace policy_key;

constexpr std::string_view kProxyKeys[] = {kProxyMode, kProxyServer, kProxyPacUrl};

// What policies are called in the description.
constexpr struct {
  const char* key;
  const char* name;
} kMachineNames[] = {{kCheckPeriod, "LastCheckPeriod"},
                     {kDownloadPreference, "DownloadPreference"},
                     {kUpdatesSuppressed, "UpdatesSuppressedTimes"},
                     {kProxyMode, kProxyMode},
                     {kProxyServer, kProxyServer},
                     {kProxyPacUrl, kProxyPacUrl},
                     {kInstallDefault, kInstallDefault},
                     {kUpdateDefault, kUpdateDefault}};
constexpr const char* kApplicationKeys[] = {
    kInstall,  kUpdate,       kTargetChannel, kTargetVersionPrefix,
    kRollback, kMajorRollout, kMinorRollout};

bool IsProxyKey(std::string_view key) { return std::ranges::count(kProxyKeys, key) != 0; }

bool SetsProxy(const PolicySource& source) {
  return std::ranges::any_of(kProxyKeys, [&](auto key) { return source.policies.contains(key); });
}

// Null for a policy that has no default for all applications.
const char* DefaultKeyOf(std::string_view key) {
  if (key == kInstall) return kInstallDefault;
  return key == kUpdate ? kUpdateDefault : nullptr;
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

Value::Dict Describe(std::string_view key, const PolicySet::Policy& policy) {
  return Value::Dict()
      .Set("value",
           IsProxyKey(key) ? WithoutPassword(policy.value.GetString()) : policy.value.Clone())
      .Set("source", policy.source);
}

}  // namespace

std::optional<PolicySet::Policy> PolicySet::Find(std::string_view key) const {
  for (const PolicySource& source : sources_) {
    if (const Value* const value = source.policies.Find(key)) return Policy{*value, source.name};
    if (IsProxyKey(key) && SetsProxy(source)) break;
  }
  return std::nullopt;
}

std::optional<PolicySet::Policy> PolicySet::FindForApp(std::string_view app_id,
                                                       std::string_view key) const {
  const std::string id = base::ToLowerASCII(app_id);
  const char* const default_key = DefaultKeyOf(key);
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
  for (const auto& [key, name] : kMachineNames)
    if (const auto policy = Find(key)) by_name.Set(name, updater::Describe(key, *policy));

  Value::Dict by_app_id;
  for (const std::string& id : AppIds()) {
    for (const char* const key : kApplicationKeys) {
      if (const auto policy = FindForApp(id, key); policy && !policy->is_by_alias)
        by_app_id.EnsureDict(id).Set(key, updater::Describe(key, *policy));
    }
  }
  return Value::Dict()
      .Set("policiesByName", std::move(by_name))
      .Set("policiesByAppId", std::move(by_app_id));
}

}  // namespace updater
