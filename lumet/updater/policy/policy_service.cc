#include "lumet/updater/policy/policy_service.h"

#include <algorithm>
#include <utility>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "lumet/enterprise_companion/companion_client.h"
#include "lumet/updater/history/events.h"
#include "lumet/updater/policy/managed_machine.h"
#include "lumet/updater/policy/policy_set.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/scope.h"

namespace updater {
namespace {

using base::Value;
using namespace policy;
using Policy = std::optional<PolicySet::Policy>;

constexpr int kDefaultCheckPeriodMinutes = 5 * 60;
constexpr int kServiceErrorCategory = 4;
constexpr base::TaskTraits kReadsFiles = {base::MayBlock()};

std::optional<int> AsInt(const Policy& policy) {
  return policy ? std::optional(policy->value.GetInt()) : std::nullopt;
}

std::optional<std::string> AsText(const Policy& policy) {
  return policy ? std::optional(policy->value.GetString()) : std::nullopt;
}

PolicySource ManagedPreferencesSource() {
  static constexpr char kName[] = "Managed Preferences";
  const Value::Dict preferences = ReadManagedPreferences(), none;
  const Value::Dict* const settings = preferences.FindDict(kPoliciesKey);
  for (const auto [key, value] : preferences) {
    if ((key == kPoliciesKey && settings) || std::ranges::count(kEnrollmentTokenKeys, key))
      continue;
    const std::string problem = base::StrCat(
        {kName, ": ignoring ", key, ", since policies stand in a dictionary ", kPoliciesKey});
    LOG_IF(ERROR, base::IsNewInLog(problem)) << problem;
  }
  return {kName, settings ? *settings : none};
}

}  // namespace

PolicyService::PolicyService(const ExternalConstants& constants)
    : dictionary_(constants.policies.Clone()),
      has_managed_preferences_(constants.is_machine_managed.value_or(true)),
      fetch_timeout_(constants.policy_fetch_timeout),
      policies_(Load(/*fetch_result=*/0)) {}

PolicyService::~PolicyService() = default;

void PolicyService::FetchPolicies(int reason, base::OnceCallback<void(int)> callback) {
  waiting_for_fetch_.push_back(std::move(callback));
  if (waiting_for_fetch_.size() > 1) return;
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, kReadsFiles, base::BindOnce(&IsDeviceCloudEnrolled),
      base::BindOnce(&PolicyService::FetchIfEnrolled, base::scoped_refptr(this), reason));
}

void PolicyService::FetchIfEnrolled(int reason, bool is_enrolled) {
  if (!is_enrolled) return Reload(/*fetch_result=*/0);
  enterprise_companion::FetchPolicies(
      reason, fetch_timeout_, base::BindOnce(&PolicyService::Reload, base::scoped_refptr(this)));
}

void PolicyService::Reload(int fetch_result) {
  // `Load` needs no reference to this service, since the reply holds one until `Load` has returned.
  // The reply also releases this reference on the service's own sequence.
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, kReadsFiles,
      base::BindOnce(&PolicyService::Load, base::Unretained(this), fetch_result),
      base::BindOnce(&PolicyService::OnReloaded, base::scoped_refptr(this), fetch_result));
}

void PolicyService::OnReloaded(int fetch_result, std::unique_ptr<const PolicySet> policies) {
  policies_ = std::move(policies);
  for (auto& callback : std::exchange(waiting_for_fetch_, {}))
    std::move(callback).Run(fetch_result);
}

std::unique_ptr<const PolicySet> PolicyService::Load(int fetch_result) const {
  const LoadPolicyStartEvent start;
  Write(start);

  std::vector<PolicySource> sources;
  sources.emplace_back("Dictionary", dictionary_);
  if (has_managed_preferences_) sources.push_back(ManagedPreferencesSource());
  if (std::optional<CloudPolicies> cloud = ReadCloudPolicies()) {
    sources.insert(cloud->overrides_managed_preferences ? sources.begin() + 1 : sources.end(),
                   std::move(cloud->source));
  }
  sources.emplace_back("Default", Value::Dict().Set(kCheckPeriod, kDefaultCheckPeriodMinutes));
  auto policies = std::make_unique<const PolicySet>(std::move(sources));

  LoadPolicyEndEvent end;
  end.event_id = start.event_id;
  end.policy_set = policies->Describe();
  if (fetch_result != 0) end.errors.push_back({kServiceErrorCategory, fetch_result});
  Write(end);
  return policies;
}

base::TimeDelta PolicyService::LastCheckPeriod() const {
  return base::Minutes(*AsInt(policies_->Find(kCheckPeriod)));
}

std::optional<std::string> PolicyService::DownloadPreference() const {
  return AsText(policies_->Find(kDownloadPreference));
}

bool PolicyService::AreUpdatesSuppressedNow(base::Time now) const {
  const Policy policy = policies_->Find(kUpdatesSuppressed);
  if (!policy) return false;
  const Value::Dict& window = policy->value.GetDict();
  const int hour = *window.FindInt(kStartHour), minute = *window.FindInt(kStartMinute);
  const int duration = *window.FindInt(kDuration);

  constexpr int kDay = 24 * 60;
  base::Time::Exploded clock;
  now.Explode(/*is_local=*/true, &clock);
  const int since_start = ((clock.hour - hour) * 60 + clock.minute - minute + kDay) % kDay;
  const bool suppressed = since_start < duration;
  VLOG(0) << "AreUpdatesSuppressed"
          << ": Updates are " << (suppressed ? "" : "not ") << "suppressed: time=" << now
          << ", start_hour=" << hour << ", start_minute=" << minute
          << ", duration_minutes=" << duration;
  return suppressed;
}

std::optional<ProxyConfiguration> PolicyService::GetProxyConfiguration() const {
  const auto mode = AsText(policies_->Find(kProxyMode));
  const auto server = AsText(policies_->Find(kProxyServer));
  const auto pac_url = AsText(policies_->Find(kProxyPacUrl));
  if (!mode && !server && !pac_url) return std::nullopt;
  return ProxyConfiguration{
      .mode = mode.value_or(""), .server = server.value_or(""), .pac_url = pac_url.value_or("")};
}

std::optional<int> PolicyService::GetAppInstallPolicy(std::string_view app_id) const {
  return AsInt(policies_->FindForApp(app_id, kInstall));
}

std::optional<int> PolicyService::GetAppUpdatePolicy(std::string_view app_id) const {
  return AsInt(policies_->FindForApp(app_id, kUpdate));
}

std::optional<std::string> PolicyService::TargetChannelPolicy(std::string_view app_id) const {
  return AsText(policies_->FindForApp(app_id, kTargetChannel));
}

std::optional<std::string> PolicyService::TargetVersionPrefixPolicy(std::string_view app_id) const {
  return AsText(policies_->FindForApp(app_id, kTargetVersionPrefix));
}

std::optional<bool> PolicyService::RollbackToTargetVersionPolicy(std::string_view app_id) const {
  const Policy policy = policies_->FindForApp(app_id, kRollback);
  return policy ? std::optional(policy->value.GetBool()) : std::nullopt;
}

std::optional<int> PolicyService::MajorVersionRolloutPolicy(std::string_view app_id) const {
  return AsInt(policies_->FindForApp(app_id, kMajorRollout));
}

std::optional<int> PolicyService::MinorVersionRolloutPolicy(std::string_view app_id) const {
  return AsInt(policies_->FindForApp(app_id, kMinorRollout));
}

std::optional<std::vector<std::string>> PolicyService::ForceInstallAppsPolicy() const {
  // Applications are only installed by policy in the System scope. Otherwise, each user's updater
  // would install a copy of its own.
  if (GetUpdaterScope() != UpdaterScope::kSystem) return std::nullopt;
  std::vector<std::string> forced;
  for (const std::string& id : policies_->AppIds()) {
    const Policy install = policies_->FindForApp(id, kInstall);
    if (AsInt(install) == kPolicyForcedInstall && !install->is_by_alias && IsValidAppId(id))
      forced.push_back(id);
  }
  if (forced.empty()) return std::nullopt;
  return forced;
}

Value::Dict PolicyService::GetPolicyDictionary() const { return policies_->Describe(); }

}  // namespace updater
