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

// The values of the policies about installations and updates of an application.
inline constexpr int kPolicyDisabled = 0;
inline constexpr int kPolicyEnabled = 1;
inline constexpr int kPolicyForegroundUpdatesOnly = 2;
inline constexpr int kPolicyBackgroundUpdatesOnly = 3;
inline constexpr int kPolicySystemInstallsOnly = 4;
inline constexpr int kPolicyForcedInstall = 5;

// Returns the policies that the administrator of this machine has set. docs/policies.md describes
// them.
//
// If several sources set a policy, the first of these sources takes precedence:
//
// 1. the external constants
// 2. the managed preferences
// 3. the cloud. Its policies can contain a setting that makes the cloud take precedence over the
//    managed preferences.
// 4. the defaults
//
// The service logs and ignores values that are invalid, files that can't be read, and files that
// another user than root may have written.
//
// All sources are read when the service is created, and again at the end of each `FetchPolicies`.
// The other functions never block. They return what was read last, and ignore the ASCII case of
// application IDs. Create, use and release the service on a single sequence.
class PolicyService : public base::RefCountedThreadSafe<PolicyService> {
 public:
  // Blocks. Copies what it needs from `constants`.
  explicit PolicyService(const ExternalConstants& constants);

  // If this machine is enrolled in the organisation's cloud, lets the enterprise companion fetch
  // the cloud's policies. `reason` is a `PolicyFetchReason`.
  //
  // Then reads all sources again, whether or not the fetch has succeeded, and runs `callback` with
  // 0 or with the error of the enterprise companion (see companion_client.h). `callback` never runs
  // before this function has returned.
  //
  // If policies are already being fetched, starts no second fetch, and `callback` gets the result
  // of the first one.
  void FetchPolicies(int reason, base::OnceCallback<void(int)> callback);

  // The time between two periodic update checks. Zero means that there are no periodic checks.
  base::TimeDelta LastCheckPeriod() const;
  std::optional<std::string> DownloadPreference() const;
  // Returns whether a policy forbids updates at `now`. An administrator can choose a period of the
  // day in which there are no updates, such as 9:00 to 17:00 in local time.
  bool AreUpdatesSuppressedNow(base::Time now) const;
  // Returns the policies about the proxy, which are all taken from the same source.
  std::optional<ProxyConfiguration> GetProxyConfiguration() const;

  // These two functions return a value such as `kPolicyDisabled`. They always return std::nullopt
  // for `kQualificationAppId`, an application that exists only for the updater's self-test.
  std::optional<int> GetAppInstallPolicy(std::string_view app_id) const;
  std::optional<int> GetAppUpdatePolicy(std::string_view app_id) const;
  std::optional<std::string> TargetChannelPolicy(std::string_view app_id) const;
  std::optional<std::string> TargetVersionPrefixPolicy(std::string_view app_id) const;
  std::optional<bool> RollbackToTargetVersionPolicy(std::string_view app_id) const;
  std::optional<int> MajorVersionRolloutPolicy(std::string_view app_id) const;
  std::optional<int> MinorVersionRolloutPolicy(std::string_view app_id) const;
  // Returns the applications that the updater must install on this machine. The IDs are valid, in
  // lower case, sorted and unique. Returns std::nullopt if there are none, and always in the User
  // scope.
  std::optional<std::vector<std::string>> ForceInstallAppsPolicy() const;

  // Returns all policies that are in effect. The dictionaries "policiesByName" and
  // "policiesByAppId" contain an entry {"value", "source"} for each policy. All users may see the
  // result, since it contains no tokens and no passwords.
  base::Value::Dict GetPolicyDictionary() const;

 private:
  friend class base::RefCountedThreadSafe<PolicyService>;
  ~PolicyService();

  // The steps of `FetchPolicies`, in this order.
  void FetchIfEnrolled(int reason, bool is_enrolled);
  void Reload(int fetch_result);
  void OnReloaded(int fetch_result, std::unique_ptr<const PolicySet> policies);

  // Reads all sources. Blocks. Thread-safe.
  std::unique_ptr<const PolicySet> Load(int fetch_result) const;

  const base::Value::Dict dictionary_;
  const bool has_managed_preferences_;
  const base::TimeDelta fetch_timeout_;
  std::unique_ptr<const PolicySet> policies_;
  // The callbacks of the running fetch. Empty if no fetch is running.
  std::vector<base::OnceCallback<void(int)>> waiting_for_fetch_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_POLICY_POLICY_SERVICE_H_
