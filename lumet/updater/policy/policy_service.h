#ifndef LUMET_UPDATER_POLICY_POLICY_SERVICE_H_
#define LUMET_UPDATER_POLICY_POLICY_SERVICE_H_

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/time/time.h"
#include "base/values/values.h"
#include "lumet/updater/net/network.h"
#include "lumet/updater/settings/external_constants.h"

namespace updater {

class PolicySet;

// What the install and update policies of an application can say.
inline constexpr int kPolicyDisabled = 0;
inline constexpr int kPolicyEnabled = 1;
inline constexpr int kPolicyForegroundUpdatesOnly = 2;
inline constexpr int kPolicyBackgroundUpdatesOnly = 3;
inline constexpr int kPolicySystemInstallsOnly = 4;
inline constexpr int kPolicyForcedInstall = 5;

// Answers what the machine's administrator has decided; docs/policies.md says how.
//
// For each policy the first source that sets it holds: the dictionary of the external constants,
// the managed preferences, the cloud, the defaults. The cloud can put itself before the managed
// preferences. A value that is malformed, and a file that can't be read or that somebody other than
// root could have written, are logged and count as not set: nothing here fails.
//
// All sources are read when the service is made, and again at the end of each `FetchPolicies`.
// Queries look at what was read last and never block. Application ids ignore ASCII case. The
// service is made, used and released on one sequence.
class PolicyService : public base::RefCountedThreadSafe<PolicyService> {
 public:
  // Blocks. Keeps copies of what it needs of `constants`.
  explicit PolicyService(const ExternalConstants& constants);

  // On a machine that is enrolled, has the enterprise companion fetch the cloud's policies. Then
  // reads all sources again, whatever the fetch gave, and answers once the new policies hold: 0, or
  // why the fetch failed (lumet/enterprise_companion/companion_client.h). Calls that come meanwhile
  // get the same answer. Never answers within the call.
  void FetchPolicies(int reason, base::OnceCallback<void(int)> callback);

  // How long after a check the next periodic one is due; zero when there are to be none.
  base::TimeDelta LastCheckPeriod() const;
  std::optional<std::string> DownloadPreference() const;
  // Whether the local clock shows, at `now`, a time in the daily window without updates.
  bool AreUpdatesSuppressedNow(base::Time now) const;
  // All of it comes from one source.
  std::optional<ProxyConfiguration> GetProxyConfiguration() const;

  // One of the numbers above. Nothing restricts the qualification application.
  std::optional<int> GetAppInstallPolicy(std::string_view app_id) const;
  std::optional<int> GetAppUpdatePolicy(std::string_view app_id) const;
  std::optional<std::string> TargetChannelPolicy(std::string_view app_id) const;
  std::optional<std::string> TargetVersionPrefixPolicy(std::string_view app_id) const;
  std::optional<bool> RollbackToTargetVersionPolicy(std::string_view app_id) const;
  std::optional<int> MajorVersionRolloutPolicy(std::string_view app_id) const;
  std::optional<int> MinorVersionRolloutPolicy(std::string_view app_id) const;
  // The applications that the machine must have: valid ids in lower case, sorted, each once. Never
  // an empty list, and nothing in the User scope.
  std::optional<std::vector<std::string>> ForceInstallAppsPolicy() const;

  // Every policy that holds, as {"value", "source"}, in "policiesByName" and "policiesByAppId".
  // Fit for every user's eyes: it has no tokens and no passwords.
  base::Value::Dict GetPolicyDictionary() const;

 private:
  friend class base::RefCountedThreadSafe<PolicyService>;
  ~PolicyService();

  // The steps of a fetch.
  void FetchIfEnrolled(int reason, bool is_enrolled);
  void Reload(int fetch_result);
  void OnReloaded(int fetch_result, std::unique_ptr<const PolicySet> policies);

  // Blocks; may be called on any thread.
  std::unique_ptr<const PolicySet> Load(int fetch_result) const;

  const base::Value::Dict dictionary_;
  const bool has_managed_preferences_;
  const base::TimeDelta fetch_timeout_;
  std::unique_ptr<const PolicySet> policies_;
  // Not empty while a fetch runs.
  std::vector<base::OnceCallback<void(int)>> waiting_for_fetch_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_POLICY_SERVICE_H_
