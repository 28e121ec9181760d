#ifndef LUMET_UPDATER_SERVICE_IMPL_UPDATE_SERVICE_IMPL_IMPL_H_
#define LUMET_UPDATER_SERVICE_IMPL_UPDATE_SERVICE_IMPL_IMPL_H_

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "components/update_client/model/app_id.h"
#include "components/update_client/update_client.h"
#include "lumet/updater/configurator/configurator.h"
#include "lumet/updater/maintenance/handle_inconsistent_apps_task.h"
#include "lumet/updater/service/update_service.h"
#include "lumet/updater/service_impl/components.h"
#include "lumet/updater/service_impl/installs.h"
#include "lumet/updater/service_impl/observer.h"

namespace updater {

// The `UpdateService` that does all the work. `MakeUpdateService` puts a class in front of it,
// which refuses certain calls until the user has accepted the license agreement.
//
// Each step of a call must either run the call's callback or pass it to exactly one next step. If a
// callback was lost, all later calls of `RunPeriodicTasks` would wait forever. The background
// process would then never exit, and no other process could open the global prefs.
class UpdateServiceImplImpl final : public UpdateService {
 public:
  UpdateServiceImplImpl(base::scoped_refptr<Configurator> config,
                        LegacyMigration migrate_legacy_updaters);

  void GetVersion(base::OnceCallback<void(const base::Version&)> callback) override;
  void FetchPolicies(PolicyFetchReason reason, base::OnceCallback<void(int)> callback) override;
  void RegisterApp(const RegistrationRequest& request,
                   base::OnceCallback<void(int)> callback) override;
  void GetAppStates(base::OnceCallback<void(const std::vector<AppState>&)> callback) override;
  void RunPeriodicTasks(base::OnceClosure callback) override;
  void CheckForUpdate(const std::string& app_id, UpdateService_Priority priority,
                      UpdateService_PolicySameVersionUpdate policy_same_version_update,
                      const std::string& language, StateChangeCallback state_update,
                      Callback callback) override;
  void Update(const std::string& app_id, const std::string& install_data_index,
              UpdateService_Priority priority,
              UpdateService_PolicySameVersionUpdate policy_same_version_update,
              const std::string& language, StateChangeCallback state_update,
              Callback callback) override;
  void UpdateAll(StateChangeCallback state_update, Callback callback) override;
  void Install(const RegistrationRequest& registration, const std::string& client_install_data,
               const std::string& install_data_index, UpdateService_Priority priority,
               const std::string& language, StateChangeCallback state_update,
               Callback callback) override;
  void CancelInstalls(const std::string& app_id) override;
  void RunInstaller(const std::string& app_id, const base::FilePath& installer_path,
                    const std::string& install_args, const std::string& install_data,
                    const std::string& install_settings, const std::string& language,
                    StateChangeCallback state_update, Callback callback) override;
  void GetUpdaterState(base::OnceCallback<void(const UpdaterState&)> callback) override;
  void GetPoliciesJson(base::OnceCallback<void(const std::string&)> callback) override;

  // Removes the registrations of applications that no longer exist. This periodic task also runs
  // before the user has accepted the license agreement.
  void RemoveUninstalledApps(base::OnceClosure done);

 private:
  // The installations that haven't completed, by application ID. The pointer is null if a policy
  // demands the installation. The pointer of a refused installation becomes null shortly before its
  // entry is removed.
  using RunningInstalls =
      std::multimap<std::string, base::WeakPtr<RunningInstall>, update_client::AppIdLess>;

  ~UpdateServiceImplImpl() override;

  PersistedData& persisted_data() const { return *config_->UpdaterPersistedData(); }

  void MaybeInstallEnterpriseCompanionAppOTA(base::OnceClosure next, bool is_missing);
  void InstallEnterpriseCompanionApp(base::OnceClosure next, int registration_result);
  void InstallForPolicy(const std::string& app_id, Callback callback);
  void AnswerRegistration(base::OnceCallback<void(int)> callback);
  void GetAppStatesImpl(base::OnceCallback<void(const std::vector<AppState>&)> callback);

  // Fetches the policies and then runs `next`, even if fetching has failed. Logs a failure.
  void FetchPoliciesAndGoOn(PolicyFetchReason reason, base::OnceClosure next);
  // The first step of all calls that check, update or install a single application. Corrects the
  // registrations, fetches the policies, and then runs `next`.
  void Prepare(PolicyFetchReason reason, base::OnceClosure next);

  void CheckForUpdateImpl(const std::string& app_id, ComponentOptions options, Observer observer);
  void UpdateImpl(const std::string& app_id, ComponentOptions options, Observer observer);
  void UpdateInEngine(const std::vector<std::string>& app_ids, ComponentOptions options,
                      Observer observer);
  void OnUpdatedAll(Callback callback, UpdateService_Result result);
  void StartInstall(base::scoped_refptr<RunningInstall> install, Observer observer);
  void OnInstallState(const StateChangeCallback& state_update, const UpdateState& state);
  void KeepRegistration(const std::string& app_id);
  void OnInstallDone(RunningInstalls::iterator entry, Callback callback,
                     UpdateService_Result result);
  void AnswerInstall(Callback callback, UpdateService_Result result);

  // These functions run the periodic tasks. They are defined in periodic_tasks.cc.
  void RegisterSelf();
  void ScheduleTask(size_t index);
  void OnPeriodicTaskDone(size_t index);
  bool IsBusyWith(const std::string& app_id) const;
  bool IsAtWork() const;  // Whether any application is being installed or updated.
  // The periodic tasks. `RemoveUninstalledApps` is one of them, too.
  void HandleInconsistentApps(base::OnceClosure done);
  void ChangeOwnersOfApps(base::OnceClosure done);
  void RefreshPolicies(base::OnceClosure done);
  void CleanUp(base::OnceClosure done);
  void UpdateAllIfDue(base::OnceClosure done);
  void ForceInstall(base::OnceClosure done);
  void NoOpTask(base::OnceClosure done);

  // `CleanUp` comes before the tasks that download updates. Otherwise it would never run on a
  // machine that is always switched off during a download.
  static constexpr void (UpdateServiceImplImpl::*kPeriodicTasks[])(base::OnceClosure) = {
      &UpdateServiceImplImpl::HandleInconsistentApps,
      &UpdateServiceImplImpl::RemoveUninstalledApps,
      &UpdateServiceImplImpl::ChangeOwnersOfApps,
      &UpdateServiceImplImpl::RefreshPolicies,
      &UpdateServiceImplImpl::CleanUp,
      &UpdateServiceImplImpl::UpdateAllIfDue,
      &UpdateServiceImplImpl::ForceInstall,
      &UpdateServiceImplImpl::NoOpTask};

  const base::scoped_refptr<Configurator> config_;
  const LegacyMigration migrate_legacy_updaters_;
  const base::scoped_refptr<update_client::UpdateClient> update_client_;
  // The callbacks of all unfinished `RunPeriodicTasks` calls. The periodic tasks run once for each
  // call, and are running for the first of these calls now.
  std::deque<base::OnceClosure> batches_;
  RunningInstalls running_installs_;
  // Installing a deleted application removes its record. If all running installations of the
  // application fail, the last one restores the record from this map: the application may be
  // missing only because a process was killed while replacing it. The hourly job can repair that,
  // but only for registered applications. The map contains the record from before the first of
  // these installations, or from the last time that the application was registered since then.
  std::map<std::string, std::optional<base::Value::Dict>, update_client::AppIdLess>
      records_to_keep_;
  // Whether this process has tried to install the enterprise companion. Each process tries only
  // once. Otherwise each update of an application would repeat an installation that has failed.
  bool has_tried_to_install_companion_ = false;
};

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_IMPL_UPDATE_SERVICE_IMPL_IMPL_H_
