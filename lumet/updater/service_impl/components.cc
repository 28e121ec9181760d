#include "lumet/updater/service_impl/components.h"

#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/task/thread_pool.h"
#include "components/update_client/model/app_id.h"
#include "lumet/updater/configurator/ping.h"
#include "lumet/updater/installer/installer.h"
#include "lumet/updater/policy/usage_stats.h"
#include "lumet/updater/state/installed_app.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

using update_client::ZnxComponent;
using Components = std::vector<std::optional<ZnxComponent>>;

constexpr char kBrandKey[] = "VDBrandID";

// An unfinished description of an application. It already contains the values from the prefs and
// the policies. Other values have to be read from the application's files, which happens later on
// the thread pool.
struct Draft {
  ZnxComponent component;
  PropertyLocation version;
  PropertyLocation ap;
  PropertyLocation brand;
  base::FilePath existence_checker_path;
  bool may_be_installed = true;  // False if policies only allow updates of what is installed.
  base::RepeatingCallback<bool()> usage_stats_consent;
  Installer::TakeLockCallback take_lock;
};

// Returns the text that tells the update server the reason for the call.
const char* InstallSource(const ComponentOptions& options) {
  switch (options.call) {
    case EngineCall::kInstall:
      return "taggedmi";
    case EngineCall::kForcedInstall:
      return "policy";
    default:
      return options.is_foreground() ? "ondemand" : "";
  }
}

void ApplyPolicies(const PolicyService& policies, const ComponentOptions& options,
                   ZnxComponent& component) {
  const std::string& id = component.app_id;
  component.release_channel = policies.TargetChannelPolicy(id).value_or("");
  component.target_version_prefix = policies.TargetVersionPrefixPolicy(id).value_or("");
  // The updater itself can't go back to an older version: such a version deletes itself.
  component.rollback_allowed = !update_client::IsSameAppId(id, kUpdaterAppId) &&
                               policies.RollbackToTargetVersionPolicy(id).value_or(false);
  component.updates_enabled =
      options.is_install() || !IsUpdateRefused(policies.GetAppUpdatePolicy(id), options.priority);
  if (const std::optional<int> rollout = policies.MajorVersionRolloutPolicy(id))
    component.installer_attributes["major_version_rollout_policy"] = std::to_string(*rollout);
  if (const std::optional<int> rollout = policies.MinorVersionRolloutPolicy(id))
    component.installer_attributes["minor_version_rollout_policy"] = std::to_string(*rollout);
}

void ApplyOptions(const ComponentOptions& options, ZnxComponent& component) {
  component.install_source = InstallSource(options);
  if (options.update_blocked) component.updates_enabled = false;
  component.same_version_update_allowed =
      options.same_version_update == UpdateService_PolicySameVersionUpdate::kAllowed;
  if (options.client_install_data.empty())
    component.install_data_index = options.install_data_index;
}

Draft MakeDraft(const Configurator& config, const ComponentOptions& options,
                const std::string& id) {
  const PersistedData& data = *config.UpdaterPersistedData();
  ZnxComponent component = MakeBareComponent(id, data.GetProductVersion(id));
  component.name = id;
  component.ap = data.GetAP(id);
  component.brand = data.GetBrandCode(id);
  component.lang = data.GetLang(id);
  component.fingerprint = data.GetFingerprint(id);
  component.package_format = config.constants().package_verifier_format;
  if (const std::optional<KeyHash>& hash = config.constants().required_key_hash)
    component.required_key_hash.assign(hash->begin(), hash->end());
  ApplyPolicies(*config.PolicyServiceRef(), options, component);
  ApplyOptions(options, component);
  return {.component = std::move(component),
          .version = {data.GetProductVersionPath(id), data.GetProductVersionKey(id)},
          .ap = {data.GetAPPath(id), data.GetAPKey(id)},
          .brand = {data.GetBrandPath(id), kBrandKey},
          .existence_checker_path = data.GetExistenceCheckerPath(id),
          .may_be_installed = options.is_install() || !IsInstallRefused(config, id),
          .usage_stats_consent = MakeUsageStatsConsent(config, id),
          .take_lock =
              config.app_locks().ForEngine(id,
                                           /*heeds_cancel=*/options.call == EngineCall::kInstall,
                                           /*needs_app=*/!options.is_install())};
}

// Blocks.
ZnxComponent MakeZnxComponent(UpdaterScope scope, const std::string& client_install_data,
                              Draft draft) {
  ZnxComponent component = std::move(draft.component);
  VLOG(1) << "MakeZnxComponentFromAppInfo for " << component.app_id;
  component.version = LookupVersion(draft.version, component.version);
  if (!component.version.IsValid()) component.version = base::Version(kNullVersion);
  component.ap = LookupString(draft.ap, component.ap);
  component.brand = LookupString(draft.brand, component.brand);
  const base::FilePath& place = draft.existence_checker_path;
  const std::optional<AppSight> app = place.empty() ? AppSight{.is_gone = true} : LookForApp(place);
  // If the application can't be reached at the moment, for example because its disk isn't mounted,
  // it gets no installer and can't be updated. The update server is asked nevertheless: if there is
  // an update, the caller gets an error. Otherwise the caller would believe that the application is
  // up to date.
  if (!app) return component;
  // If a background process was killed during an installation, there is a record with the version
  // 0.0.0.0. An update would complete the installation, but policies may forbid that now.
  const bool is_installed = component.version > base::Version(kNullVersion) || !app->is_gone;
  if (!is_installed && !draft.may_be_installed) component.updates_enabled = false;
  component.installer = base::MakeRefCounted<Installer>(
      AppInstallInfo{scope, component.app_id, component.ap, component.lang, component.brand,
                     component.version, place},
      client_install_data, std::move(draft.usage_stats_consent), std::move(draft.take_lock));
  return component;
}

Components MakeZnxComponents(UpdaterScope scope, const std::string& client_install_data,
                             std::vector<std::optional<Draft>> drafts) {
  Components components(drafts.size());
  for (size_t i = 0; i < drafts.size(); ++i) {
    if (drafts[i])
      components[i] = MakeZnxComponent(scope, client_install_data, std::move(*drafts[i]));
  }
  return components;
}

void GetComponents(base::scoped_refptr<Configurator> config, const ComponentOptions& options,
                   const std::vector<std::string>& ids,
                   base::OnceCallback<void(const Components&)> callback) {
  VLOG(1) << "GetComponents. Same version update: " << options.same_version_update;
  std::vector<std::optional<Draft>> drafts(ids.size());
  for (size_t i = 0; i < ids.size(); ++i) {
    if (options.is_install() || config->UpdaterPersistedData()->IsRegistered(ids[i]))
      drafts[i] = MakeDraft(*config, options, ids[i]);
  }
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, {base::MayBlock()},
      base::BindOnce(&MakeZnxComponents, config->scope(), options.client_install_data,
                     std::move(drafts)),
      std::move(callback));
}

}  // namespace

update_client::ZnxDataCallback MakeComponentSource(base::scoped_refptr<Configurator> config,
                                                   ComponentOptions options) {
  return base::BindOnce(&GetComponents, std::move(config), std::move(options));
}

bool IsUpdateRefused(std::optional<int> update_policy, UpdateService_Priority priority) {
  const bool is_foreground = priority == UpdateService_Priority::kForeground;
  return update_policy == kPolicyDisabled ||
         update_policy ==
             (is_foreground ? kPolicyBackgroundUpdatesOnly : kPolicyForegroundUpdatesOnly);
}

bool IsInstallRefused(const Configurator& config, const std::string& app_id) {
  const std::optional<int> policy = config.PolicyServiceRef()->GetAppInstallPolicy(app_id);
  return policy == kPolicyDisabled || (policy == kPolicySystemInstallsOnly && config.IsUserScope());
}

base::RepeatingCallback<bool()> MakeUsageStatsConsent(const Configurator& config,
                                                      const std::string& app_id) {
  if (!IsUpdaterOrCompanionApp(app_id)) return base::BindRepeating([] { return false; });
  return base::BindRepeating(&AnyAppAllowsUsageStats, config.scope(),
                             config.UpdaterPersistedData()->GetAppIds(),
                             config.constants().usage_stats_provider);
}

}  // namespace updater
