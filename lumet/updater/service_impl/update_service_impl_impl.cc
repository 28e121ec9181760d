#include "lumet/updater/service_impl/update_service_impl_impl.h"

#include <iomanip>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/callback_helpers.h"
#include "base/strings/string_util.h"
#include "base/task/thread_pool.h"
#include "base/threading/thread_restrictions.h"
#include "base/values/json_writer.h"
#include "lumet/enterprise_companion/installation.h"
#include "lumet/updater/configurator/ping.h"
#include "lumet/updater/policy/managed_machine.h"
#include "lumet/updater/service_impl/engine_reports.h"
#include "lumet/updater/service_impl/post_reply.h"
#include "lumet/updater/service_impl/recorded_call.h"
#include "lumet/updater/service_impl/refusals.h"
#include "lumet/updater/state/installed_app.h"
#include "lumet/updater/util/app_id.h"
#include "lumet/updater/util/paths.h"
#include "lumet/updater/util/version.h"

namespace updater {
namespace {

using Result = UpdateService_Result;
using Self = UpdateServiceImplImpl;

// Returns whether the enterprise companion must be installed: the machine is enrolled with an
// organization's cloud, but the program isn't registered, or isn't on the disk. Blocks.
bool IsCompanionMissing(bool is_registered) {
  return IsDeviceCloudEnrolled() &&
         !(is_registered && enterprise_companion::FindExistingInstall().has_value());
}

// Logs the failure of an installation that policies demand, since no caller is waiting for its
// result.
void WarnOfFailure(const UpdateState& state) {
  LOG_IF(WARNING, state.state == UpdateState_State::kNoUpdate)
      << "Policy wants " << std::quoted(state.app_id)
      << ", but the update server offers no version that the policies allow.";
  LOG_IF(WARNING, state.state == UpdateState_State::kUpdateError)
      << "Policy wants " << std::quoted(state.app_id)
      << ", which could not be installed: error category " << state.error_category
      << ", error code " << state.error_code << ", extra code " << state.extra_code1 << ".";
}

// Checks whether the application may be registered with the path in `request`. Returns
// `kRegistrationSuccess` or the error.
int CheckPlace(const PersistedData& data, const RegistrationRequest& request) {
  const base::ScopedAllowBlocking allow_blocking;
  if (IsOnReadOnlyFileSystem(request.existence_checker_path)) {
    VLOG(1) << "Existence check path " << request.existence_checker_path
            << " is on read-only file system. Registration of " << request.app_id << " is skipped.";
    return kRegistrationError;
  }
  if (request.keeps_place && IsRegisteredElsewhere(data, request)) {
    LOG(ERROR) << "Refusing to register " << request.existence_checker_path << " as "
               << request.app_id << ", which is registered with another path.";
    return kRegisteredElsewhere;
  }
  return kRegistrationSuccess;
}

std::vector<std::string> ListOtherVersions(UpdaterScope scope) {
  std::vector<std::string> names;
  for (const base::FilePath& directory : GetOtherVersionDirectories(scope))
    names.push_back(directory.BaseName().value());
  return names;
}

}  // namespace

UpdateServiceImplImpl::UpdateServiceImplImpl(base::scoped_refptr<Configurator> config,
                                             LegacyMigration migrate_legacy_updaters)
    : config_(std::move(config)),
      migrate_legacy_updaters_(std::move(migrate_legacy_updaters)),
      update_client_(update_client::CreateUpdateClient(config_)) {
  update_client_->AddObserver(&config_->app_locks());
}

UpdateServiceImplImpl::~UpdateServiceImplImpl() {
  config_->PrefStore()->SchedulePendingLossyWrites();
}

// The following functions fetch the policies, and install applications that policies demand.

void UpdateServiceImplImpl::FetchPolicies(PolicyFetchReason reason,
                                          base::OnceCallback<void(int)> callback) {
  VLOG(1) << "FetchPolicies";
  if (config_->IsUserScope()) {
    VLOG(2) << "Policy fetch skipped for user updater.";
    return std::move(callback).Run(0);
  }
  base::OnceClosure fetch =
      base::BindOnce(&PolicyService::FetchPolicies, config_->PolicyServiceRef(),
                     static_cast<int>(reason), std::move(callback));
  // Only the active version installs the enterprise companion. A candidate version, which is still
  // being tested, has prefs of its own, in which the updater itself isn't registered.
  if (!persisted_data().IsRegistered(kUpdaterAppId)) return std::move(fetch).Run();
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, {base::MayBlock()},
      base::BindOnce(&IsCompanionMissing, persisted_data().IsRegistered(kCompanionAppId)),
      base::BindOnce(&Self::MaybeInstallEnterpriseCompanionAppOTA, this, std::move(fetch)));
}

void UpdateServiceImplImpl::FetchPoliciesAndGoOn(PolicyFetchReason reason, base::OnceClosure next) {
  const auto go_on = [](base::OnceClosure next, int result) {
    LOG_IF(ERROR, result != 0) << "FetchPolicies failed: " << result;
    std::move(next).Run();
  };
  FetchPolicies(reason, base::BindOnce(go_on, std::move(next)));
}

void UpdateServiceImplImpl::MaybeInstallEnterpriseCompanionAppOTA(base::OnceClosure next,
                                                                  bool is_missing) {
  VLOG(1) << "MaybeInstallEnterpriseCompanionAppOTA";
  if (!is_missing || std::exchange(has_tried_to_install_companion_, true))
    return std::move(next).Run();
  VLOG(1) << "Starting an OTA installation of the enterprise companion app.";
  // The enterprise companion may be registered with the newest version, although its program is
  // missing. Then the update server would offer no update. So register version 0.0.0.0.
  RegistrationRequest request;
  request.app_id = kCompanionAppId;
  request.version = kNullVersion;
  RegisterApp(request, base::BindOnce(&Self::InstallEnterpriseCompanionApp, this, std::move(next)));
}

void UpdateServiceImplImpl::InstallEnterpriseCompanionApp(base::OnceClosure next,
                                                          int registration_result) {
  const auto go_on = [](base::OnceClosure next, Result result) {
    VLOG(1) << "OTA installation of the enterprise companion app completed with result: " << result;
    std::move(next).Run();
  };
  InstallForPolicy(kCompanionAppId, base::BindOnce(go_on, std::move(next)));
}

void UpdateServiceImplImpl::InstallForPolicy(const std::string& app_id, Callback callback) {
  // The install date may still be the day of an earlier attempt that has failed. With
  // `kDateFirstTime`, the update check sets the date again. But if another call is already
  // installing the application, the date belongs to that call, and `Install` fails at once.
  if (!update_client_->IsUpdating(app_id))
    persisted_data().RegisterApp({.app_id = app_id, .install_date = update_client::kDateFirstTime});
  const auto entry = running_installs_.emplace(app_id, nullptr);
  update_client_->Install(
      app_id, MakeComponentSource(config_, {.call = EngineCall::kForcedInstall}),
      MakeEngineStateCallback(config_, base::BindRepeating(&WarnOfFailure)),
      /*is_foreground=*/false,
      MakeEngineCompletion(base::BindOnce(&Self::OnInstallDone, this, entry, std::move(callback))));
}

// The following functions change and return registrations.

void UpdateServiceImplImpl::RegisterApp(const RegistrationRequest& request,
                                        base::OnceCallback<void(int)> callback) {
  VLOG(1) << "RegisterApp";
  if (!IsValidAppId(request.app_id)) {
    VLOG(1) << "Refusing to register an invalid app ID: " << request.app_id;
    return PostReply(FROM_HERE, std::move(callback), kRegistrationError);
  }
  if (const int error = CheckPlace(persisted_data(), request))
    return PostReply(FROM_HERE, std::move(callback), error);

  const base::Version version(request.version);
  // `NoteApp` records that the updater has had an application. If the updater has no applications
  // after that, it uninstalls itself. A record without a version doesn't count as an application
  // yet. So don't call `NoteApp` for such a record: the updater could uninstall itself and delete
  // the record.
  if (version.IsValid() || persisted_data().IsRegistered(request.app_id))
    persisted_data().NoteApp(request.app_id);
  const bool reports_install = !persisted_data().IsRegistered(request.app_id) &&
                               version > base::Version(kNullVersion) &&
                               !persisted_data().GetEulaRequired() &&
                               !base::EqualsCaseInsensitiveASCII(request.app_id, kCompanionAppId);
  persisted_data().RegisterApp(request);
  KeepRegistration(request.app_id);
  // Write the registration to the disk before running `callback`. The machine may be switched off
  // right after that, and the caller won't register the application again.
  const base::RepeatingClosure step_done =
      base::BarrierClosure(reports_install ? 2 : 1,
                           base::BindOnce(&Self::AnswerRegistration, this, std::move(callback)));
  config_->PrefStore()->CommitPendingWrite(step_done);
  if (!reports_install) return;

  update_client::ZnxComponent component = MakeBareComponent(request.app_id, version);
  component.ap = request.ap;
  component.brand = request.brand_code;
  component.lang = request.lang.value_or("");
  const auto on_pinged = [](base::OnceClosure done, update_client::UpdateClientError) {
    std::move(done).Run();
  };
  update_client_->SendPing(component,
                           {.event_type = kEventInstall, .event_result = kEventSucceeded},
                           base::BindOnce(on_pinged, base::OnceClosure(step_done)));
}

void UpdateServiceImplImpl::AnswerRegistration(base::OnceCallback<void(int)> callback) {
  std::move(callback).Run(config_->PrefStore()->HasLastWriteFailed() ? kRegistrationNotStored
                                                                     : kRegistrationSuccess);
}

void UpdateServiceImplImpl::GetAppStates(
    base::OnceCallback<void(const std::vector<AppState>&)> callback) {
  VLOG(1) << "GetAppStates";
  HandleInconsistentApps(base::BindOnce(&Self::GetAppStatesImpl, this, std::move(callback)));
}

void UpdateServiceImplImpl::GetAppStatesImpl(
    base::OnceCallback<void(const std::vector<AppState>&)> callback) {
  VLOG(1) << "GetAppStatesImpl";
  const PersistedData& data = persisted_data();
  std::vector<AppState> states;
  for (const std::string& id : data.GetAppIds()) {
    states.push_back({.app_id = id,
                      .version = data.GetProductVersion(id).GetString(),
                      .ap = data.GetAP(id),
                      .brand_code = data.GetBrandCode(id),
                      .brand_path = data.GetBrandPath(id),
                      .existence_checker_path = data.GetExistenceCheckerPath(id),
                      .ap_path = data.GetAPPath(id),
                      .ap_key = data.GetAPKey(id),
                      .version_path = data.GetProductVersionPath(id),
                      .version_key = data.GetProductVersionKey(id),
                      .cohort = data.GetCohort(id)});
  }
  std::move(callback).Run(states);
}

void UpdateServiceImplImpl::Prepare(PolicyFetchReason reason, base::OnceClosure next) {
  HandleInconsistentApps(
      base::BindOnce(&Self::FetchPoliciesAndGoOn, this, reason, std::move(next)));
}

// The following functions check for updates and install them.

void UpdateServiceImplImpl::CheckForUpdate(
    const std::string& app_id, UpdateService_Priority priority,
    UpdateService_PolicySameVersionUpdate policy_same_version_update, const std::string& language,
    StateChangeCallback state_update, Callback callback) {
  VLOG(1) << "CheckForUpdate: " << app_id;
  if (RefuseInvalidId("check update for", app_id, callback)) return;
  Prepare(PolicyFetchReason::kUserRequest,
          base::BindOnce(&Self::CheckForUpdateImpl, this, app_id,
                         ComponentOptions{.call = EngineCall::kCheck,
                                          .priority = priority,
                                          .same_version_update = policy_same_version_update},
                         Observer{std::move(state_update), std::move(callback)}));
}

void UpdateServiceImplImpl::CheckForUpdateImpl(const std::string& app_id, ComponentOptions options,
                                               Observer observer) {
  VLOG(1) << "CheckForUpdateImpl: " << app_id;
  if (!persisted_data().IsRegistered(app_id))
    VLOG(1) << "CheckForUpdateImpl: App not registered: " << app_id;
  if (RefuseUpdate(*config_, app_id, options.priority, observer)) return;
  update_client_->CheckForUpdate(app_id, MakeComponentSource(config_, options),
                                 MakeEngineStateCallback(config_, std::move(observer.on_state)),
                                 options.is_foreground(), kUpdaterServerType,
                                 MakeEngineCompletion(std::move(observer.on_result)));
}

void UpdateServiceImplImpl::Update(const std::string& app_id, const std::string& install_data_index,
                                   UpdateService_Priority priority,
                                   UpdateService_PolicySameVersionUpdate policy_same_version_update,
                                   const std::string& language, StateChangeCallback state_update,
                                   Callback callback) {
  VLOG(1) << "Update";
  if (RefuseInvalidId("update", app_id, callback) ||
      RefuseLongIndex(app_id, install_data_index, callback)) {
    return;
  }
  const ComponentOptions options = {.call = EngineCall::kUpdate,
                                    .priority = priority,
                                    .same_version_update = policy_same_version_update,
                                    .install_data_index = install_data_index};
  Observer observer =
      RecordUpdate({app_id}, priority, {std::move(state_update), std::move(callback)});
  Prepare(PolicyFetchReason::kScheduled,
          base::BindOnce(&Self::UpdateImpl, this, app_id, options, std::move(observer)));
}

void UpdateServiceImplImpl::UpdateImpl(const std::string& app_id, ComponentOptions options,
                                       Observer observer) {
  VLOG(1) << "UpdateImpl";
  if (!RefuseUpdate(*config_, app_id, options.priority, observer))
    UpdateInEngine({app_id}, std::move(options), std::move(observer));
}

void UpdateServiceImplImpl::UpdateInEngine(const std::vector<std::string>& app_ids,
                                           ComponentOptions options, Observer observer) {
  update_client_->Update(app_ids, MakeComponentSource(config_, options),
                         MakeEngineStateCallback(config_, std::move(observer.on_state)),
                         options.is_foreground(), kUpdaterServerType,
                         MakeEngineCompletion(std::move(observer.on_result)));
}

void UpdateServiceImplImpl::UpdateAll(StateChangeCallback state_update, Callback callback) {
  VLOG(1) << "UpdateAll";
  if (!persisted_data().IsRegistered(kUpdaterAppId)) {
    LOG(ERROR) << "UpdateAll: the updater itself is not registered.";
    return PostReply(FROM_HERE, std::move(callback), Result::kInvalidArgument);
  }
  const std::vector<std::string> app_ids = persisted_data().GetAppIds();
  const ComponentOptions options = {.call = EngineCall::kUpdate};
  Observer observer =
      RecordUpdate(app_ids, options.priority, {std::move(state_update), std::move(callback)});
  observer.on_result = base::BindOnce(&Self::OnUpdatedAll, this, std::move(observer.on_result));
  UpdateInEngine(app_ids, options, std::move(observer));
}

void UpdateServiceImplImpl::OnUpdatedAll(Callback callback, Result result) {
  if (result == Result::kSuccess) {
    persisted_data().SetLastChecked(base::Time::NowFromSystemTime());
    VLOG(1) << "last_checked updated.";
  }
  std::move(callback).Run(result);
}

// The following functions install applications.

void UpdateServiceImplImpl::Install(const RegistrationRequest& registration,
                                    const std::string& client_install_data,
                                    const std::string& install_data_index,
                                    UpdateService_Priority priority, const std::string& language,
                                    StateChangeCallback state_update, Callback callback) {
  VLOG(1) << "Install";
  if (RefuseInvalidId("install", registration.app_id, callback) ||
      RefuseLongIndex(registration.app_id, install_data_index, callback)) {
    return;
  }
  RegistrationRequest with_language = registration;
  with_language.lang = language;
  const ComponentOptions options = {
      .call = EngineCall::kInstall,
      .priority = priority,
      .same_version_update = UpdateService_PolicySameVersionUpdate::kAllowed,
      .client_install_data = client_install_data,
      .install_data_index = install_data_index};
  StartInstall(MakeOnlineInstall(config_, update_client_, std::move(with_language), options),
               {std::move(state_update), std::move(callback)});
}

void UpdateServiceImplImpl::CancelInstalls(const std::string& app_id) {
  VLOG(1) << "CancelInstalls";
  if (!IsValidAppId(app_id)) {
    VLOG(1) << "Refusing to cancel installs for an invalid app ID: " << app_id;
    return;
  }
  // `Cancel` never completes an installation before it returns. So `running_installs_` doesn't
  // change during the loop.
  for (auto [entry, end] = running_installs_.equal_range(app_id); entry != end; ++entry) {
    if (entry->second) entry->second->Cancel();
  }
  config_->app_locks().Cancel(app_id);
}

void UpdateServiceImplImpl::RunInstaller(const std::string& app_id,
                                         const base::FilePath& installer_path,
                                         const std::string& install_args,
                                         const std::string& install_data,
                                         const std::string& install_settings,
                                         const std::string& language,
                                         StateChangeCallback state_update, Callback callback) {
  // Don't log the other parameters: they can contain secrets, and all users can read the log of the
  // System scope.
  VLOG(1) << "RunInstaller: " << app_id << ": " << installer_path;
  if (RefuseInvalidId("run installer for", app_id, callback)) return;
  StartInstall(MakeOfflineInstall(config_, update_client_,
                                  {app_id, installer_path, install_args, install_data,
                                   install_settings, language}),
               {std::move(state_update), std::move(callback)});
}

void UpdateServiceImplImpl::StartInstall(base::scoped_refptr<RunningInstall> install,
                                         Observer observer) {
  const std::string& app_id = install->app_id();
  // If the application is already being installed, that installation may have created the current
  // record, which must not outlive a failure.
  if (!running_installs_.contains(app_id))
    records_to_keep_[app_id] = persisted_data().GetRecord(app_id);
  // Add the installation to `running_installs_` before `Prepare`, which can take a while. So the
  // installation can be cancelled during that time as well.
  const auto entry = running_installs_.emplace(app_id, install->GetWeakPtr());
  observer.on_state =
      base::BindRepeating(&Self::OnInstallState, this, std::move(observer.on_state));
  observer.on_result =
      base::BindOnce(&Self::OnInstallDone, this, entry, std::move(observer.on_result));
  observer = install->Record(std::move(observer));
  Prepare(PolicyFetchReason::kUserRequest,
          base::BindOnce(&RunningInstall::Start, std::move(install), std::move(observer)));
}

void UpdateServiceImplImpl::OnInstallState(const StateChangeCallback& state_update,
                                           const UpdateState& state) {
  if (state.state == UpdateState_State::kUpdated) KeepRegistration(state.app_id);
  state_update.Run(state);
}

// Must be called when an application has been registered. Then none of its running installations
// undoes the registration if it fails.
void UpdateServiceImplImpl::KeepRegistration(const std::string& app_id) {
  if (running_installs_.contains(app_id))
    records_to_keep_[app_id] = persisted_data().GetRecord(app_id);
  for (auto [entry, end] = running_installs_.equal_range(app_id); entry != end; ++entry) {
    if (entry->second) entry->second->OnRegistered();
  }
}

void UpdateServiceImplImpl::OnInstallDone(RunningInstalls::iterator entry, Callback callback,
                                          Result result) {
  const std::string app_id = entry->first;
  running_installs_.erase(entry);
  if (!running_installs_.contains(app_id)) {
    auto record = records_to_keep_.extract(app_id);
    if (record && !persisted_data().IsRegistered(app_id))
      persisted_data().PutRecord(app_id, std::move(record.mapped()));
  }
  config_->PrefStore()->CommitPendingWrite(
      base::BindOnce(&Self::AnswerInstall, this, std::move(callback), result));
}

void UpdateServiceImplImpl::AnswerInstall(Callback callback, Result result) {
  const bool is_stored = !config_->PrefStore()->HasLastWriteFailed();
  std::move(callback).Run(result != Result::kSuccess || is_stored ? result
                                                                  : Result::kServiceFailed);
}

// The following functions return information about the updater.

void UpdateServiceImplImpl::GetVersion(base::OnceCallback<void(const base::Version&)> callback) {
  VLOG(1) << "GetVersion";
  PostReply(FROM_HERE, std::move(callback), base::Version(GetUpdaterVersion()));
}

void UpdateServiceImplImpl::GetUpdaterState(
    base::OnceCallback<void(const UpdaterState&)> callback) {
  VLOG(1) << "GetUpdaterState";
  const auto answer = [](base::scoped_refptr<Configurator> config,
                         base::OnceCallback<void(const UpdaterState&)> callback,
                         std::vector<std::string> other_versions) {
    const PersistedData& data = *config->UpdaterPersistedData();
    std::move(callback).Run({GetUpdaterVersion(), std::move(other_versions), data.GetLastChecked(),
                             data.GetLastStarted()});
  };
  base::ThreadPool::PostTaskAndReplyWithResult(
      FROM_HERE, {base::MayBlock()}, base::BindOnce(&ListOtherVersions, config_->scope()),
      base::BindOnce(answer, config_, std::move(callback)));
}

void UpdateServiceImplImpl::GetPoliciesJson(base::OnceCallback<void(const std::string&)> callback) {
  VLOG(1) << "GetPoliciesJson";
  PostReply(FROM_HERE, std::move(callback),
            base::WriteJson(config_->PolicyServiceRef()->GetPolicyDictionary()).value_or(""));
}

}  // namespace updater
