#ifndef LUMET_UPDATER_POLICY_POLICY_SOURCE_H_
#define LUMET_UPDATER_POLICY_POLICY_SOURCE_H_

#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/values/values.h"

namespace updater {

// The keys of the one layout in which all sources state their policies.
namespace policy_key {

inline constexpr char kCheckPeriod[] = "auto_update_check_period_minutes";
inline constexpr char kDownloadPreference[] = "download_preference";
inline constexpr char kUpdatesSuppressed[] = "updates_suppressed";
inline constexpr char kProxyMode[] = "proxy_mode";
inline constexpr char kProxyServer[] = "proxy_server";
inline constexpr char kProxyPacUrl[] = "proxy_pac_url";
inline constexpr char kInstallDefault[] = "install_default";
inline constexpr char kUpdateDefault[] = "update_default";
inline constexpr char kApplications[] = "application_settings";

// Within `kUpdatesSuppressed`.
inline constexpr char kStartHour[] = "start_hour";
inline constexpr char kStartMinute[] = "start_minute";
inline constexpr char kDuration[] = "duration_minutes";

// For each of `kApplications`.
inline constexpr char kInstall[] = "install";
inline constexpr char kUpdate[] = "update";
inline constexpr char kTargetChannel[] = "target_channel";
inline constexpr char kTargetVersionPrefix[] = "target_version_prefix";
inline constexpr char kRollback[] = "rollback_to_target_version";
inline constexpr char kMajorRollout[] = "major_version_rollout";
inline constexpr char kMinorRollout[] = "minor_version_rollout";

}  // namespace policy_key

// A policy: all that there is to know of it but what it does.
struct PolicyRule {
  const char* key;
  const char* name;  // What `PolicySet::Describe` calls it.
  // The value as it is kept, or nothing if it isn't one of this policy.
  std::optional<base::Value> (*read)(const base::Value& value);
  // The machine's policy that stands in for an application without one of its own, if any.
  const char* default_key = nullptr;
  // Those of the proxy count together, and can hold a password.
  bool is_of_proxy = false;
};

// In the order in which they are described.
std::span<const PolicyRule> MachinePolicies();
std::span<const PolicyRule> ApplicationPolicies();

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
