#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "lumet/updater/service_impl/services.h"
#include "lumet/updater/service_impl/update_service_impl_impl.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

constexpr auto kRefused = UpdateService_Result::kEulaRequiredOrOemMode;

void OnPoliciesFetched(base::OnceClosure next, int result) {
  VLOG(1) << "Policy fetch result: " << result;
  std::move(next).Run();
}

// Passes calls on to `UpdateServiceImplImpl`. As long as the user hasn't accepted the license
// agreement, refuses those calls that look for updates.
class UpdateServiceImpl final : public UpdateService {
 public:
  UpdateServiceImpl(base::scoped_refptr<Configurator> config, LegacyMigration migrate)
      : config_(std::move(config)),
        active_(base::MakeRefCounted<UpdateServiceImplImpl>(config_, std::move(migrate))) {}

  void GetVersion(base::OnceCallback<void(const base::Version&)> callback) override {
    active_->GetVersion(std::move(callback));
  }

  void FetchPolicies(PolicyFetchReason reason, base::OnceCallback<void(int)> callback) override {
    active_->FetchPolicies(reason, std::move(callback));
  }

  void RegisterApp(const RegistrationRequest& request,
                   base::OnceCallback<void(int)> callback) override {
    active_->RegisterApp(request, std::move(callback));
  }

  void GetAppStates(base::OnceCallback<void(const std::vector<AppState>&)> callback) override {
    active_->GetAppStates(std::move(callback));
  }

  void RunPeriodicTasks(base::OnceClosure callback) override {
    // A user who doesn't accept the license agreement may delete the applications instead. The
    // updater must notice when all applications are gone, because it then uninstalls itself.
    if (!Admits("RunPeriodicTasks")) return active_->RemoveUninstalledApps(std::move(callback));
    active_->RunPeriodicTasks(std::move(callback));
  }

  void CheckForUpdate(const std::string& app_id, UpdateService_Priority priority,
                      UpdateService_PolicySameVersionUpdate policy_same_version_update,
                      const std::string& language, StateChangeCallback state_update,
                      Callback callback) override {
    if (!Admits("CheckForUpdate")) return std::move(callback).Run(kRefused);
    base::OnceClosure check = base::BindOnce(&UpdateService::CheckForUpdate, active_, app_id,
                                             priority, policy_same_version_update, language,
                                             std::move(state_update), std::move(callback));
    // If the ID is invalid, calls `active_` immediately, which refuses the call. Policies are only
    // fetched for valid IDs.
    if (!IsValidAppId(app_id)) return std::move(check).Run();
    active_->FetchPolicies(PolicyFetchReason::kUserRequest,
                           base::BindOnce(&OnPoliciesFetched, std::move(check)));
  }

  void Update(const std::string& app_id, const std::string& install_data_index,
              UpdateService_Priority priority,
              UpdateService_PolicySameVersionUpdate policy_same_version_update,
              const std::string& language, StateChangeCallback state_update,
              Callback callback) override {
    if (!Admits("Update")) return std::move(callback).Run(kRefused);
    active_->Update(app_id, install_data_index, priority, policy_same_version_update, language,
                    std::move(state_update), std::move(callback));
  }

  void UpdateAll(StateChangeCallback state_update, Callback callback) override {
    if (!Admits("UpdateAll")) return std::move(callback).Run(kRefused);
    active_->UpdateAll(std::move(state_update), std::move(callback));
  }

  void Install(const RegistrationRequest& registration, const std::string& client_install_data,
               const std::string& install_data_index, UpdateService_Priority priority,
               const std::string& language, StateChangeCallback state_update,
               Callback callback) override {
    config_->UpdaterPersistedData()->SetEulaRequired(false);
    active_->Install(registration, client_install_data, install_data_index, priority, language,
                     std::move(state_update), std::move(callback));
  }

  void CancelInstalls(const std::string& app_id) override { active_->CancelInstalls(app_id); }

  void RunInstaller(const std::string& app_id, const base::FilePath& installer_path,
                    const std::string& install_args, const std::string& install_data,
                    const std::string& install_settings, const std::string& language,
                    StateChangeCallback state_update, Callback callback) override {
    active_->RunInstaller(app_id, installer_path, install_args, install_data, install_settings,
                          language, std::move(state_update), std::move(callback));
  }

  void GetUpdaterState(base::OnceCallback<void(const UpdaterState&)> callback) override {
    active_->GetUpdaterState(std::move(callback));
  }

  void GetPoliciesJson(base::OnceCallback<void(const std::string&)> callback) override {
    active_->GetPoliciesJson(std::move(callback));
  }

 private:
  bool Admits(const char* operation) const {
    // Creates a new `PersistedData` for each call, because the constructor writes the stored data
    // to the event history. So the history shows the data with which each call has started.
    const auto persisted_data =
        base::MakeRefCounted<PersistedData>(config_->scope(), config_->PrefStore(), nullptr);
    if (!persisted_data->GetEulaRequired()) return true;
    VLOG(1) << operation << " rejected (EULA required or OEM mode).";
    return false;
  }

  const base::scoped_refptr<Configurator> config_;
  const base::scoped_refptr<UpdateServiceImplImpl> active_;
};

}  // namespace

base::scoped_refptr<UpdateService> MakeUpdateService(base::scoped_refptr<Configurator> config,
                                                     LegacyMigration migrate_legacy_updaters) {
  return base::MakeRefCounted<UpdateServiceImpl>(std::move(config),
                                                 std::move(migrate_legacy_updaters));
}

}  // namespace updater
