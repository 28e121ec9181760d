#include "lumet/updater/service_impl/installs.h"

#include <utility>

#include "lumet/updater/service_impl/refusals.h"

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
  persisted_data().NoteApp(app_id_);
  return true;
}

void RunningInstall::ReportProgress(int percent) {
  UpdateState state;
  state.app_id = app_id_;
  state.state = UpdateState_State::kInstalling;
  state.install_progress = static_cast<int8_t>(percent);
  observer_.on_state.Run(state);
}

}  // namespace updater
