#include <algorithm>
#include <iterator>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/callback_helpers.h"
#include "base/strings/string_util.h"
#include "base/threading/thread_restrictions.h"
#include "lumet/updater/history/history.h"
#include "lumet/updater/installer/app_lock.h"
#include "lumet/updater/maintenance/change_owners_task.h"
#include "lumet/updater/maintenance/check_for_updates_task.h"
#include "lumet/updater/maintenance/cleanup_task.h"
#include "lumet/updater/maintenance/remove_uninstalled_apps_task.h"
#include "lumet/updater/service_impl/update_service_impl_impl.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/installed_versions.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

using Result = UpdateService_Result;

// Waits for several installations that run at the same time. Then logs the first failure, if there
// was one, and runs `done`.
class ForcedInstalls : public base::RefCounted<ForcedInstalls> {
 public:
  ForcedInstalls(size_t count, base::OnceClosure done) : left_(count), done_(std::move(done)) {
    FinishIfNoneIsLeft();
  }

  void OnResult(Result result) {
    if (result_ == Result::kSuccess) result_ = result;
    --left_;
    FinishIfNoneIsLeft();
  }

 private:
  void FinishIfNoneIsLeft() {
    if (left_ > 0) return;
    VLOG(0) << "ForceInstall task complete: " << result_;
    std::move(done_).Run();
  }

  size_t left_;
  Result result_ = Result::kSuccess;
  base::OnceClosure done_;
};

// Returns whether an application is completely installed. If a background process was killed during
// an installation, there is a record with version 0.0.0.0 and without a path. The next update would
// complete the installation, but policies may forbid updates.
bool IsInstalled(const PersistedData& data, const std::string& app_id) {
  return data.IsRegistered(app_id) &&
         (data.GetProductVersion(app_id) > base::Version(kNullVersion) ||
          !data.GetExistenceCheckerPath(app_id).empty());
}

}  // namespace

void UpdateServiceImplImpl::RunPeriodicTasks(base::OnceClosure callback) {
  VLOG(1) << "RunPeriodicTasks";
  {
    // This process may have been running for hours, and another process may have renamed the
    // history file since then. So open the current file.
    const base::ScopedAllowBlocking allow_blocking;
    InitHistoryLogging(config_->scope());
  }
  persisted_data().SetLastStarted(base::Time::NowFromSystemTime());
  VLOG(1) << "last_started updated.";
  RegisterSelf();
  batches_.push_back(std::move(callback));
  if (batches_.size() == 1) ScheduleTask(0);
}

// Registers this version of the updater. Does nothing if a newer version is registered, which was
// installed as an update and isn't active yet. But if the program or the launcher of that version
// is missing, registers this one, so that the update server offers the newer one again.
void UpdateServiceImplImpl::RegisterSelf() {
  const base::ScopedAllowBlocking allow_blocking;
  const base::Version registered = persisted_data().GetProductVersion(kUpdaterAppId);
  const base::Version own(GetUpdaterVersion());
  if (registered == own || (registered > own && IsInstalledBesides(config_->scope(), registered))) {
    return;
  }
  RegistrationRequest request;
  request.app_id = kUpdaterAppId;
  request.version = GetUpdaterVersion();
  RegisterApp(request, base::DoNothing());
}

void UpdateServiceImplImpl::ScheduleTask(size_t index) {
  base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
      FROM_HERE,
      base::BindOnce(kPeriodicTasks[index], this,
                     base::BindOnce(&UpdateServiceImplImpl::OnPeriodicTaskDone, this, index)),
      config_->StartupDelay());
}

void UpdateServiceImplImpl::OnPeriodicTaskDone(size_t index) {
  if (index + 1 < std::size(kPeriodicTasks)) return ScheduleTask(index + 1);
  base::OnceClosure callback = std::move(batches_.front());
  batches_.pop_front();
  if (!batches_.empty()) ScheduleTask(0);
  std::move(callback).Run();
}

void UpdateServiceImplImpl::HandleInconsistentApps(base::OnceClosure done) {
  HandleInconsistentAppsTask(config_, migrate_legacy_updaters_, std::move(done));
}

void UpdateServiceImplImpl::RemoveUninstalledApps(base::OnceClosure done) {
  RemoveUninstalledAppsTask(config_, base::BindRepeating(&UpdateServiceImplImpl::IsBusyWith, this),
                            std::move(done));
}

bool UpdateServiceImplImpl::IsBusyWith(const std::string& app_id) const {
  const base::ScopedAllowBlocking allow_blocking;
  // If a background process was killed, its installer may still be running. Only the application
  // lock shows that.
  return update_client_->IsUpdating(app_id) || running_installs_.contains(app_id) ||
         !AppLock::TryTake(config_->scope(), app_id);
}

bool UpdateServiceImplImpl::IsAtWork() const {
  // An application that is being installed may not be in `GetAppIds` yet.
  return !running_installs_.empty() ||
         std::ranges::any_of(persisted_data().GetAppIds(),
                             [&](const std::string& id) { return IsBusyWith(id); });
}

void UpdateServiceImplImpl::ChangeOwnersOfApps(base::OnceClosure done) {
  ChangeOwners(config_->UpdaterPersistedData(), config_->scope(), std::move(done));
}

void UpdateServiceImplImpl::RefreshPolicies(base::OnceClosure done) {
  FetchPoliciesAndGoOn(PolicyFetchReason::kScheduled, std::move(done));
}

void UpdateServiceImplImpl::CleanUp(base::OnceClosure done) {
  CleanupTask(config_, IsAtWork(), std::move(done));
}

void UpdateServiceImplImpl::UpdateAllIfDue(base::OnceClosure done) {
  CheckForUpdatesTask(*config_, "UpdateAll",
                      base::BindOnce(&UpdateServiceImplImpl::UpdateAll, this,
                                     StateChangeCallback(base::DoNothing())),
                      std::move(done));
}

void UpdateServiceImplImpl::ForceInstall(base::OnceClosure done) {
  VLOG(1) << "ForceInstall";
  std::vector<std::string> app_ids =
      config_->PolicyServiceRef()->ForceInstallAppsPolicy().value_or(std::vector<std::string>());
  std::erase_if(app_ids, [&](const std::string& id) { return IsInstalled(persisted_data(), id); });
  if (!app_ids.empty())
    VLOG(1) << "ForceInstall: app_ids_to_install: " << base::JoinString(app_ids, " ");
  const auto installs = base::MakeRefCounted<ForcedInstalls>(app_ids.size(), std::move(done));
  for (const std::string& app_id : app_ids)
    InstallForPolicy(app_id, base::BindOnce(&ForcedInstalls::OnResult, installs));
}

void UpdateServiceImplImpl::NoOpTask(base::OnceClosure done) { std::move(done).Run(); }

}  // namespace updater
