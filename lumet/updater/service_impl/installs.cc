#include "lumet/updater/service_impl/installs.h"

#include <memory>
#include <optional>
#include <utility>

#include "base/threading/thread_restrictions.h"
#include "lumet/updater/installer/app_lock.h"
#include "lumet/updater/maintenance/remove_uninstalled_apps_task.h"
#include "lumet/updater/service_impl/refusals.h"
#include "lumet/updater/util/version.h"

namespace updater {

RunningInstall::RunningInstall(base::scoped_refptr<Configurator> config,
                               base::scoped_refptr<update_client::UpdateClient> update_client,
                               std::string app_id)
    : config_(std::move(config)),
      update_client_(std::move(update_client)),
      app_id_(std::move(app_id)) {}

RunningInstall::~RunningInstall() = default;

void RunningInstall::Start(Observer observer) {
  observer_ = std::move(observer);
  WaitUntilAppIsFree();
}

bool RunningInstall::IsAllowed() {
  if (RefuseInstall(*config_, app_id_, observer_)) return false;
  ForgetDeletedApp();
  persisted_data().NoteApp(app_id_);
  return true;
}

// If the application has been deleted, its record still contains the version that was installed. If
// the update server has only an older version, the application wouldn't be installed again.
void RunningInstall::ForgetDeletedApp() {
  // An application with the version 0.0.0.0, or without a version, hasn't been installed yet, so it
  // can't have been deleted. Another `Install` call may be downloading it at the moment, and needs
  // its record.
  if (persisted_data().GetProductVersion(app_id_) <= base::Version(kNullVersion)) return;
  const base::ScopedAllowBlocking allow_blocking;
  // If another installer holds the lock, the application may not have been deleted: the installer
  // may only have moved it away for a moment.
  const std::unique_ptr<AppLock> lock = AppLock::TryTake(config_->scope(), app_id_);
  const base::FilePath place = persisted_data().GetExistenceCheckerPath(app_id_);
  const std::optional<UninstallReason> reason = GetUninstallPingReason(config_->scope(), place);
  if (!lock || !reason) return;
  persisted_data().RemoveApp(app_id_);
  // Keep the path, so that the application is installed there again. There is one exception: if
  // there is an application of root's at this path, the machine's updater is responsible for it.
  if (reason == UninstallReason::kUninstalled)
    persisted_data().SetExistenceCheckerPath(app_id_, place);
}

void RunningInstall::ReportProgress(int percent) {
  UpdateState state;
  state.app_id = app_id_;
  state.state = UpdateState_State::kInstalling;
  state.install_progress = static_cast<int8_t>(percent);
  observer_.on_state.Run(state);
}

}  // namespace updater
