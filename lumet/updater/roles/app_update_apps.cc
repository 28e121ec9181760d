#include "lumet/updater/roles/app_update_apps.h"

#include <stdio.h>

#include <iomanip>
#include <sstream>
#include <string>
#include <vector>

#include "base/functional/bind.h"
#include "lumet/updater/ipc/update_service_proxy.h"
#include "lumet/updater/roles/exit_codes.h"
#include "lumet/updater/roles/final_state.h"

namespace updater {
namespace {

void PrintLine(const std::string& line) {
  puts(line.c_str());
  fflush(stdout);
}

std::ostream& WriteProgress(std::ostream& out, const UpdateState& state) {
  switch (state.state) {
    case UpdateState_State::kCheckingForUpdates:
      return out << "checking for updates...";
    case UpdateState_State::kUpdateAvailable:
      return out << "update available, version: " << state.next_version;
    case UpdateState_State::kDownloading:
      return out << "downloading update, downloaded bytes: " << state.downloaded_bytes
                 << ", total bytes: " << state.total_bytes;
    case UpdateState_State::kInstalling:
      return out << "installing update: " << static_cast<int>(state.install_progress);
    case UpdateState_State::kUpdated:
      return out << "updated version: " << state.next_version;
    case UpdateState_State::kNoUpdate:
      return out << "up-to-date.";
    case UpdateState_State::kUpdateError:
      return out << "update failed, error code: " << state.error_code
                 << ", extra code: " << state.extra_code1;
    case UpdateState_State::kDecompressing:
      return out << "decompressing update...";
    case UpdateState_State::kPatching:
      return out << "applying patches...";
    default:
      return out << "update state: " << state.state;
  }
}

void PrintUpdateResult(const std::string& app_id, UpdateService_Result result) {
  std::ostringstream line;
  line << std::quoted(app_id);
  if (result == UpdateService_Result::kSuccess) {
    line << ": update completed successfully";
  } else {
    line << ": update failed, result = " << result;
  }
  PrintLine(line.str());
}

class AppUpdateApps final : public App {
  ~AppUpdateApps() override = default;

  void FirstTaskRun() override {
    if (updater_scope() == UpdaterScope::kUser && WrongUser(updater_scope())) {
      PrintLine(kWrongUserMessage);
      return Shutdown(kErrorWrongUser);
    }
    service_ = UpdateServiceProxyFerryImpl::Create(updater_scope());
    service_->GetVersion(base::BindOnce(&AppUpdateApps::OnVersion, this));
  }

  void OnVersion(const base::Version& version) {
    if (!version.IsValid()) {
      PrintLine("No updater answers.");
      return Shutdown(kErrorNoAnswer);
    }
    service_->GetAppStates(base::BindOnce(&AppUpdateApps::OnAppStates, this));
  }

  void OnAppStates(const std::vector<AppState>& apps) {
    apps_ = apps;
    UpdateNextApp();
  }

  void UpdateNextApp() {
    if (next_app_ == apps_.size()) {
      PrintLine("Done running `--update-apps`");
      return Shutdown(0);
    }
    const std::string& app_id = apps_[next_app_++].app_id;
    final_state_ = FinalState();
    service_->Update(app_id, "", UpdateService_Priority::kForeground,
                     UpdateService_PolicySameVersionUpdate::kNotAllowed, "",
                     base::BindRepeating(&AppUpdateApps::PrintUpdateState, this),
                     base::BindOnce(&AppUpdateApps::OnUpdated, this, app_id));
  }

  void PrintUpdateState(const UpdateState& state) {
    final_state_.Note(state);
    std::ostringstream line;
    WriteProgress(line << std::quoted(state.app_id) << ": ", state);
    PrintLine(line.str());
  }

  void OnUpdated(const std::string& app_id, UpdateService_Result result) {
    PrintUpdateResult(app_id, final_state_.Judge(result));
    UpdateNextApp();
  }

  base::scoped_refptr<UpdateService> service_;
  std::vector<AppState> apps_;
  size_t next_app_ = 0;
  FinalState final_state_;
};

}  // namespace

base::scoped_refptr<App> MakeAppUpdateApps() { return base::MakeRefCounted<AppUpdateApps>(); }

}  // namespace updater
