#ifndef LUMET_UPDATER_POLICY_POLICY_RULES_H_
#define LUMET_UPDATER_POLICY_POLICY_RULES_H_

#include <optional>
#include <string_view>

#include "base/values/values.h"

// Every policy, with all that there is to know of it but what it does.
namespace updater::policy {

// The keys of the one layout in which all sources state their policies.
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

// The kinds of values: each gives a value as it is kept, or nothing if it is of another kind.
std::optional<base::Value> Text(const base::Value& value);
std::optional<base::Value> Flag(const base::Value& value);
std::optional<base::Value> Minutes(const base::Value& value);
std::optional<base::Value> Window(const base::Value& value);
template <int... kAllowed>
std::optional<base::Value> OneOf(const base::Value& value) {
  if (((value != base::Value(kAllowed)) && ...)) return std::nullopt;
  return value.Clone();
}

struct Rule {
  const char* key;
  const char* name;  // What `PolicySet::Describe` calls it.
  std::optional<base::Value> (*read)(const base::Value& value);
  // The machine's policy that stands in for an application without one of its own, if any.
  const char* default_key = nullptr;
  // Those of the proxy count together, and can hold a password.
  bool is_of_proxy = false;
};

// In the order in which they are described.
inline constexpr Rule kMachinePolicies[] = {
    {kCheckPeriod, "LastCheckPeriod", Minutes},
    {kDownloadPreference, "DownloadPreference", Text},
    {kUpdatesSuppressed, "UpdatesSuppressedTimes", Window},
    {.key = kProxyMode, .name = kProxyMode, .read = Text, .is_of_proxy = true},
    {.key = kProxyServer, .name = kProxyServer, .read = Text, .is_of_proxy = true},
    {.key = kProxyPacUrl, .name = kProxyPacUrl, .read = Text, .is_of_proxy = true},
    {kInstallDefault, kInstallDefault, OneOf<0, 1, 4>},
    {kUpdateDefault, kUpdateDefault, OneOf<0, 1, 2, 3>},
};

inline constexpr Rule kApplicationPolicies[] = {
    {kInstall, kInstall, OneOf<0, 1, 4, 5>, kInstallDefault},
    {kUpdate, kUpdate, OneOf<0, 1, 2, 3>, kUpdateDefault},
    {kTargetChannel, kTargetChannel, Text},
    {kTargetVersionPrefix, kTargetVersionPrefix, Text},
    {kRollback, kRollback, Flag},
    {kMajorRollout, kMajorRollout, OneOf<0, 1, 2>},
    {kMinorRollout, kMinorRollout, OneOf<0, 1, 2>},
};

// A row of one of the tables. It is found by its key when the program is compiled: asking for a
// policy that has no row doesn't compile.
template <const auto& kTable>
class RuleIn {
 public:
  consteval RuleIn(const char* key) {
    while (rule_->key != std::string_view(key)) ++rule_;
  }
  RuleIn(const Rule& rule) : rule_(&rule) {}

  const Rule* operator->() const { return rule_; }

 private:
  const Rule* rule_ = kTable;
};
using MachineRule = RuleIn<kMachinePolicies>;
using ApplicationRule = RuleIn<kApplicationPolicies>;

}  // namespace updater::policy

#endif  // LUMET_UPDATER_POLICY_POLICY_RULES_H_
