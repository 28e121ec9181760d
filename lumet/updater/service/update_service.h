#ifndef LUMET_UPDATER_SERVICE_UPDATE_SERVICE_H_
#define LUMET_UPDATER_SERVICE_UPDATE_SERVICE_H_

#include <stdint.h>

#include <string>
#include <vector>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/values/version.h"
#include "lumet/updater/service/records.h"

namespace updater {

// Why `FetchPolicies` is called. The enterprise companion gets these numbers, so they must not
// change.
enum class PolicyFetchReason : int32_t { kUnspecified = 0, kScheduled = 18, kUserRequest = 21 };

// The results of `RegisterApp`. It can also return -1 if this updater isn't the active version.
// Through a proxy it can return the numbers of `UpdateService_Result::kPermissionDenied` and
// `kIPCConnectionFailed` as well.
inline constexpr int kRegistrationSuccess = 0;
// The ID is invalid, or the application is on a read-only file system.
inline constexpr int kRegistrationError = 1;
// The application is registered with another path, and `RegistrationRequest::keeps_place` is true.
inline constexpr int kRegisteredElsewhere = 2;
// The registration couldn't be written to the disk, for example because the disk is full. The
// updater tries again until its process exits.
inline constexpr int kRegistrationNotStored =
    static_cast<int>(UpdateService_Result::kServiceFailed);

// The maximum size of an `install_data_index`, in bytes. Those of real update servers are shorter.
inline constexpr size_t kMaxInstallDataIndexSize = 1024;

// Keeps applications up to date. There is one updater for the whole machine and one for each user.
// Other programs, such as browsers, call them through the proxy in
// lumet/updater/ipc/update_service_proxy.h, which also has a complete example.
//
// The workflow:
//
// 1. Tell the updater about the application. If it is already installed, call `RegisterApp`.
//    Otherwise call `Install`, which downloads and installs it, or `RunInstaller`, which runs an
//    installer that you have on the disk. Both also register the application.
// 2. From now on, the updater updates the application by itself. It calls `RunPeriodicTasks` every
//    hour, which asks the update server for new versions every few hours. If the application no
//    longer exists at its `existence_checker_path`, the updater removes the registration.
// 3. To update the application immediately, for example because a user wants that, call `Update`.
//    To find out only whether there is an update, call `CheckForUpdate`.
//
//   service->Update("com.example.notes", "", UpdateService_Priority::kForeground,
//                   UpdateService_PolicySameVersionUpdate::kNotAllowed, "en",
//                   BindRepeating(&ShowProgress), BindOnce(&OnDone));
//
// `CheckForUpdate`, `Update`, `UpdateAll`, `Install` and `RunInstaller` report each step to
// `state_update`, and at the end the result to `callback`. Before they start, they check these
// things, in this order. The first check that fails ends the call with its result:
//
//   kEulaRequiredOrOemMode  The updater was installed with "--eularequired", and the user hasn't
//                           accepted the license agreement yet. `Install` and `RunInstaller` don't
//                           check this.
//   kInvalidArgument        The ID isn't valid, or `install_data_index` is too long.
//   kInvalidArgument        The application isn't registered. Only `CheckForUpdate` and `Update`
//                           check this.
//   kUpdateCheckFailed      The organization's policies forbid the call. The application's last
//                           state is kUpdateError, with category 7.
//
// What the caller knows afterwards:
//
//   kSuccess            The call was carried out. This does NOT mean that an application was
//                       updated or installed: look at its last state, which is kUpdated,
//                       kNoUpdate or kUpdateError. After `CheckForUpdate`, kUpdateAvailable
//                       means that there is an update.
//   kUpdateCheckFailed  Nothing was changed: the update server didn't respond, or its response was
//                       invalid.
//   kInstallFailed      The installer of `RunInstaller` has failed, or was cancelled before it
//                       started.
//   kServiceFailed      The application was installed, but its registration couldn't be written to
//                       the disk.
//   kUpdateCanceled     `CancelInstalls` has cancelled the `Install` before it started.
//   kUpdateInProgress   Another update of the application took too long, and `Install` gave up.
//   kRetryLater         The user has too many unfinished calls. Or the update server has asked for
//                       a pause, which only affects background calls.
//   kInactive           Another version of the updater is the active one.
//
// After a successful `Install` or `RunInstaller`, the application and its registration are on the
// disk, and a loss of power doesn't undo them.
//
// `CheckForUpdate` and `Update` ignore `language` and use the registered language.
//
// Use the service on one sequence. All callbacks run there. Each `callback` runs exactly once,
// after the last state, and possibly before the function returns. You may release the service while
// a call is running.
class UpdateService : public base::RefCountedThreadSafe<UpdateService> {
 public:
  using StateChangeCallback = base::RepeatingCallback<void(const UpdateState&)>;
  using Callback = base::OnceCallback<void(UpdateService_Result)>;

  // Returns the version of the updater. It is invalid if this isn't the active version.
  virtual void GetVersion(base::OnceCallback<void(const base::Version&)> callback) = 0;

  // Fetches the organization's cloud policies through the enterprise companion, and installs that
  // program first if it is needed and missing. Returns 0 for success. In the User scope, does
  // nothing and returns 0.
  virtual void FetchPolicies(PolicyFetchReason reason, base::OnceCallback<void(int)> callback) = 0;

  // Registers an application, or changes those values of its registration that `request` contains.
  // Runs `callback` when the registration is on the disk, with one of the results at the top of
  // this file. The updater ignores the application until a valid version is registered.
  virtual void RegisterApp(const RegistrationRequest& request,
                           base::OnceCallback<void(int)> callback) = 0;

  // Returns the registered applications, sorted by ID.
  virtual void GetAppStates(base::OnceCallback<void(const std::vector<AppState>&)> callback) = 0;

  // Does the work of the hourly job: removes the registrations of applications that no longer
  // exist, deletes old files, updates all applications if the last update check is long enough ago,
  // and installs the applications that policies force. If these tasks are already running, they run
  // again afterwards.
  virtual void RunPeriodicTasks(base::OnceClosure callback) = 0;

  // Asks the update server for an update, but doesn't install it. If there is one, the last state
  // is kUpdateAvailable.
  virtual void CheckForUpdate(const std::string& app_id, UpdateService_Priority priority,
                              UpdateService_PolicySameVersionUpdate policy_same_version_update,
                              const std::string& language, StateChangeCallback state_update,
                              Callback callback) = 0;

  // Updates one application if the update server has an update. `install_data_index` selects one of
  // the texts that the update server has for the application's installer, and is usually empty.
  // Checks and updates run one after the other, in the order of the calls.
  virtual void Update(const std::string& app_id, const std::string& install_data_index,
                      UpdateService_Priority priority,
                      UpdateService_PolicySameVersionUpdate policy_same_version_update,
                      const std::string& language, StateChangeCallback state_update,
                      Callback callback) = 0;

  // Updates all registered applications in the background. The updater itself must be registered,
  // otherwise the result is kInvalidArgument. An application whose updates are forbidden by
  // policies isn't updated, but the others are.
  virtual void UpdateAll(StateChangeCallback state_update, Callback callback) = 0;

  // Registers an application, and downloads and installs it, even if the same version is already
  // installed. Doesn't wait for calls that are about other applications. Calling this function
  // means that the user has accepted the license agreement.
  //
  // If the installation fails, a new registration is removed again, unless `RegisterApp` has been
  // called for the application in the meantime. If the application was registered before, only the
  // `ap`, `install_id` and `lang` of its registration change.
  //
  // The installer gets `client_install_data`. If that is empty, it gets the text that
  // `install_data_index` selects on the update server.
  virtual void Install(const RegistrationRequest& registration,
                       const std::string& client_install_data,
                       const std::string& install_data_index, UpdateService_Priority priority,
                       const std::string& language, StateChangeCallback state_update,
                       Callback callback) = 0;

  // Cancels the `Install` and `RunInstaller` calls for this application, except those whose
  // installer is already running. Their `callback`s run in any case.
  virtual void CancelInstalls(const std::string& app_id) = 0;

  // Runs an installer that is on the disk. `install_settings` is a JSON dictionary. If the
  // installer succeeds, its "installer_version" is registered as the application's version. Without
  // it, a new application is registered with version 0.0.0.0, so that the next update check finds
  // an update. "installsource" is reported to the update server.
  virtual void RunInstaller(const std::string& app_id, const base::FilePath& installer_path,
                            const std::string& install_args, const std::string& install_data,
                            const std::string& install_settings, const std::string& language,
                            StateChangeCallback state_update, Callback callback) = 0;

  virtual void GetUpdaterState(base::OnceCallback<void(const UpdaterState&)> callback) = 0;

  // Returns the policies that apply, and where each of them comes from, as JSON.
  virtual void GetPoliciesJson(base::OnceCallback<void(const std::string&)> callback) = 0;

 protected:
  friend class base::RefCountedThreadSafe<UpdateService>;
  virtual ~UpdateService() = default;
};

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_UPDATE_SERVICE_H_
