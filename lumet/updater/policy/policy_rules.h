#ifndef LUMET_UPDATER_POLICY_POLICY_RULES_H_
#define LUMET_UPDATER_POLICY_POLICY_RULES_H_

#include <optional>
#include <string_view>

#include "base/values/values.h"

// The definitions of all policies: their keys, the values that they can have, and the names under
// which they are shown to users. docs/policies.md says what the policies do.
namespace updater::policy {

// The keys of the policies for the whole machine. All sources use the same keys.
inline constexpr char kCheckPeriod[] = "auto_update_check_period_minutes";
inline constexpr char kDownloadPreference[] = "download_preference";
inline constexpr char kUpdatesSuppressed[] = "updates_suppressed";
inline constexpr char kProxyMode[] = "proxy_mode";
inline constexpr char kProxyServer[] = "proxy_server";
inline constexpr char kProxyPacUrl[] = "proxy_pac_url";
inline constexpr char kInstallDefault[] = "install_default";
inline constexpr char kUpdateDefault[] = "update_default";
inline constexpr char kApplications[] = "application_settings";

// The keys in the dictionary `kUpdatesSuppressed`.
inline constexpr char kStartHour[] = "start_hour";
inline constexpr char kStartMinute[] = "start_minute";
inline constexpr char kDuration[] = "duration_minutes";

// The keys of the policies for one application. `kApplications` contains a dictionary with these
// keys for each application.
inline constexpr char kInstall[] = "install";
inline constexpr char kUpdate[] = "update";
inline constexpr char kTargetChannel[] = "target_channel";
inline constexpr char kTargetVersionPrefix[] = "target_version_prefix";
inline constexpr char kRollback[] = "rollback_to_target_version";
inline constexpr char kMajorRollout[] = "major_version_rollout";
inline constexpr char kMinorRollout[] = "minor_version_rollout";

// These functions check the value of a policy. They return the value in the form in which it is
// stored, or std::nullopt if the value isn't valid.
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
  const char* name;  // The policy's name in `PolicySet::Describe`.
  std::optional<base::Value> (*read)(const base::Value& value);
  // The key of the machine's policy that is the default for this policy. It applies to an
  // application for which this policy isn't set. Null if there is no default.
  const char* default_key = nullptr;
  // Whether this is one of the policies about the proxy. These can contain a password, and are all
  // taken from the same source.
  bool is_of_proxy = false;
};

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

// Refers to a row of `kTable`. It can be created from the policy's key: the compiler looks for the
// row with this key, and reports an error if there is none.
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
