#include <optional>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/callback_helpers.h"
#include "base/task/sequenced_task_runner.h"
#include "lumet/updater/installer/application_installer.h"
#include "lumet/updater/service_impl/engine_reports.h"
#include "lumet/updater/service_impl/installs.h"
#include "lumet/updater/service_impl/recorded_call.h"
#include "lumet/updater/service_impl/refusals.h"

namespace updater {
namespace {

using Result = UpdateService_Result;

// Returns those values of `registration` that an installation changes if the application is already
// registered.
RegistrationRequest PartForReinstall(const RegistrationRequest& registration) {
  RegistrationRequest part;
  part.app_id = registration.app_id;
  part.ap = registration.ap;
  part.install_id = registration.install_id;
  part.lang = registration.lang;
  return part;
}

class OnlineInstall final : public RunningInstall {
 public:
  OnlineInstall(base::scoped_refptr<Configurator> config,
                base::scoped_refptr<update_client::UpdateClient> update_client,
                RegistrationRequest registration, ComponentOptions options)
      : RunningInstall(std::move(config), std::move(update_client), registration.app_id),
        registration_(std::move(registration)),
        options_(std::move(options)) {}

  Observer Record(Observer caller) override {
    return RecordInstall(app_id_, config_->UpdaterPersistedData(), std::move(caller));
  }

  void Cancel() override {
    is_cancelled_ = true;
    cancel_in_engine_.Run();
  }

  void OnRegistered() override { take_record_back_.Reset(); }

 private:
  ~OnlineInstall() override = default;

  // The update client refuses to install an application while it is updating the same application.
  // Any user can start an update, but must not be able to prevent root's installation in this way.
  // So this function waits for the end of the update. It has to ask again and again, since the
  // update client reports that end only to the caller that has started the update.
  void WaitUntilAppIsFree() override {
    if (!update_client_->IsUpdating(app_id_) || is_cancelled_ ||
        config_->app_locks().has_stopped_waiting() || base::TimeTicks::Now() >= deadline_) {
      return OnWaitEnded();
    }
    base::SequencedTaskRunner::GetCurrentDefault()->PostDelayedTask(
        FROM_HERE, base::BindOnce(&OnlineInstall::WaitUntilAppIsFree, this),
        base::Milliseconds(100));
  }

  void OnWaitEnded() {
    VLOG(1) << "InstallImpl";
    if (is_cancelled_) return Complete(Result::kUpdateCanceled);
    if (update_client_->IsUpdating(app_id_)) {
      LOG(ERROR) << "Not installing " << app_id_ << ": it is still being updated";
      return Refuse(app_id_, MakeInstallFailure(kInstallerTimedOut).error,
                    Result::kUpdateInProgress, std::move(observer_));
    }
    if (!IsAllowed()) return;
    Register();
    Run();
  }

  void Register() {
    if (persisted_data().IsRegistered(app_id_))
      return persisted_data().RegisterApp(PartForReinstall(registration_));
    take_record_back_ = base::BindOnce(&PersistedData::PutRecord, config_->UpdaterPersistedData(),
                                       app_id_, persisted_data().GetRecord(app_id_));
    persisted_data().RegisterApp(registration_);
  }

  void Run() {
    cancel_in_engine_ = update_client_->Install(
        app_id_, MakeComponentSource(config_, options_),
        MakeEngineStateCallback(config_, observer_.on_state),
        /*is_foreground=*/true,
        MakeEngineCompletion(base::BindOnce(&OnlineInstall::OnInstalled, this)));
  }

  // Undoes the registration if the application hasn't been installed. Otherwise the next
  // `UpdateAll` would install it after all. When the state `kUpdateError` arrives, it is too early
  // for this: the ping about the failure still needs the install ID from the record.
  void OnInstalled(Result result) {
    if (take_record_back_) std::move(take_record_back_).Run();
    Complete(result);
  }

  const RegistrationRequest registration_;
  const ComponentOptions options_;
  const base::TimeTicks deadline_ = base::TimeTicks::Now() + kInstallerTimeout;
  bool is_cancelled_ = false;
  base::RepeatingClosure cancel_in_engine_ = base::DoNothing();
  // Restores the record that the application had before this installation. Null if this
  // installation hasn't created a record, or if that record must be kept.
  base::OnceClosure take_record_back_;
};

}  // namespace

base::scoped_refptr<RunningInstall> MakeOnlineInstall(
    base::scoped_refptr<Configurator> config,
    base::scoped_refptr<update_client::UpdateClient> update_client,
    RegistrationRequest registration, ComponentOptions options) {
  return base::MakeRefCounted<OnlineInstall>(std::move(config), std::move(update_client),
                                             std::move(registration), std::move(options));
}

}  // namespace updater
