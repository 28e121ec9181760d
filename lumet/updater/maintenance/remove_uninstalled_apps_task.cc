#include "lumet/updater/maintenance/remove_uninstalled_apps_task.h"

#include <errno.h>

#include <string>
#include <utility>
#include <vector>

#include "base/diagnostics/logging.h"
#include "base/functional/callback_helpers.h"
#include "base/task/thread_pool.h"
#include "base/threading/thread_restrictions.h"
#include "components/update_client/update_client.h"
#include "lumet/updater/bundle/staged_bundle.h"
#include "lumet/updater/bundle/with_timeout.h"
#include "lumet/updater/configurator/ping.h"
#include "lumet/updater/state/installed_app.h"
#include "lumet/updater/util/app_id.h"
#include "platform/launch_jobs/launch_jobs.h"

namespace updater {
namespace {

constexpr base::TimeDelta kRepairTimeout = base::Minutes(1);

struct UninstallCandidate {
  std::string app_id;
  base::Version version;
  base::FilePath existence_checker_path;
  std::optional<UninstallReason> reason = {};
};

std::vector<UninstallCandidate> KeepUninstalled(UpdaterScope scope,
                                                std::vector<UninstallCandidate> apps) {
  for (UninstallCandidate& app : apps) {
    const base::FilePath& path = app.existence_checker_path;
    // `FinishInterruptedReplacement` restores an application's bundle if a killed process had just
    // moved it away. If that takes too long, the bundle may still be restored later. So the
    // application stays registered.
    if (path.empty() || (!RunWithTimeout(path, kRepairTimeout, &FinishInterruptedReplacement) &&
                         errno == ETIMEDOUT))
      continue;
    app.reason = GetUninstallPingReason(scope, path);
  }
  std::erase_if(apps, [](const UninstallCandidate& app) { return !app.reason; });
  // While the machine shuts down, its disks are unmounted, and the applications on them seem to be
  // uninstalled. This check comes last, because the shutdown may have begun during the checks
  // above.
  if (!apps.empty() && platform::IsMachineGoingDown()) apps.clear();
  return apps;
}

// Returns whether the application exists, although `KeepUninstalled` hasn't found it. An installer
// may have restored the application since, or the application may have been registered with another
// path.
//
// This function runs on the sequence on which installers are started. So no installer can start
// between this check and the removal of the registration.
bool IsBack(const PersistedData& persisted_data, const std::string& app_id) {
  const base::ScopedAllowBlocking allow_blocking;
  return persisted_data.HasApp(app_id) &&
         !GetUninstallPingReason(persisted_data.scope(),
                                 persisted_data.GetExistenceCheckerPath(app_id));
}

bool UnregisterApp(PersistedData& persisted_data, const UninstallCandidate& app) {
  UninstallStartEvent start;
  start.app_id = app.app_id;
  start.version = app.version.GetString();
  start.reason = app.reason;
  WriteAsync(start);

  UninstallEndEvent end;
  end.event_id = start.event_id;
  const bool removed = persisted_data.RemoveApp(app.app_id);
  if (!removed) {
    VLOG(0) << "Could not remove registration of app " << app.app_id;
    end.errors.push_back({.code = 1});
  }
  WriteAsync(end);
  return removed;
}

void UninstallPingSent(base::OnceClosure done, update_client::UpdateClientError error) {
  if (error != update_client::UpdateClientError::kNone)
    VLOG(0) << "UninstallPingSent: Error: " << update_client::ToCode(error);
  std::move(done).Run();
}

void RemoveApps(base::scoped_refptr<Configurator> config, const IsAppBusy& is_busy,
                base::OnceClosure done, std::vector<UninstallCandidate> apps) {
  PersistedData& persisted_data = *config->UpdaterPersistedData();
  std::erase_if(apps, [&](const UninstallCandidate& app) {
    return is_busy.Run(app.app_id) || IsBack(persisted_data, app.app_id);
  });
  const auto update_client = update_client::CreateUpdateClient(config);
  const base::RepeatingClosure one_done = base::BarrierClosure(apps.size(), std::move(done));
  for (const UninstallCandidate& app : apps) {
    update_client::ZnxComponent component = MakeBareComponent(app.app_id, app.version);
    component.ap = persisted_data.GetAP(app.app_id);
    component.brand = persisted_data.GetBrandCode(app.app_id);
    if (!UnregisterApp(persisted_data, app) || persisted_data.GetEulaRequired()) {
      one_done.Run();
      continue;
    }
    const auto reason = static_cast<int32_t>(*app.reason);
    VLOG(1) << "Uninstall ping for app id: " << app.app_id << ". Ping reason: " << reason;
    update_client->SendPing(
        component,
        {.event_type = kEventUninstall, .event_result = kEventSucceeded, .extra_code1 = reason},
        base::BindOnce(&UninstallPingSent, one_done));
  }
}

}  // namespace

std::optional<UninstallReason> GetUninstallPingReason(
    UpdaterScope scope, const base::FilePath& existence_checker_path) {
  if (existence_checker_path.empty()) return std::nullopt;
  const std::optional<AppSight> app = LookForApp(existence_checker_path);
  if (!app) return std::nullopt;
  if (app->is_gone) return UninstallReason::kUninstalled;
  if (scope == UpdaterScope::kUser && app->is_roots) return UninstallReason::kUserNotAnOwner;
  return std::nullopt;
}

void RemoveUninstalledAppsTask(base::scoped_refptr<Configurator> config, IsAppBusy is_busy,
                               base::OnceClosure done) {
  const PersistedData& persisted_data = *config->UpdaterPersistedData();
  std::vector<UninstallCandidate> candidates;
  for (const std::string& id : persisted_data.GetAppIds()) {
    if (id == kUpdaterAppId) continue;
    candidates.push_back(
        {id, persisted_data.GetProductVersion(id), persisted_data.GetExistenceCheckerPath(id)});
  }
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, {base::MayBlock()},
      base::BindOnce(&KeepUninstalled, config->scope(), std::move(candidates)),
      base::BindOnce(&RemoveApps, config, std::move(is_busy), std::move(done)));
}

}  // namespace updater
