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

// Why `FetchPolicies` is called. The values must not change, because the enterprise companion,
// which is a separate program, gets them too.
enum class PolicyFetchReason : int32_t { kUnspecified = 0, kScheduled = 18, kUserRequest = 21 };

// The values that `RegisterApp` returns. It can also return:
//
// - -1 if the active version of the updater can't be started
// - `UpdateService_Result::kPermissionDenied` (11) or `kIPCConnectionFailed` (9), but only through
//   a proxy
inline constexpr int kRegistrationSuccess = 0;
// The application ID is invalid, or the application is on a read-only file system.
inline constexpr int kRegistrationError = 1;
// `RegistrationRequest::keeps_place` is true, but the application is already registered without a
// path, or with another path at which it may still exist.
inline constexpr int kRegisteredElsewhere = 2;
// The registration couldn't be written to the disk, for example because the disk is full. The
// updater keeps trying to write it until its background process exits.
inline constexpr int kRegistrationNotStored =
    static_cast<int>(UpdateService_Result::kServiceFailed);

// The maximum size in bytes of the parameter `install_data_index`.
inline constexpr size_t kMaxInstallDataIndexSize = 1024;

// Keeps applications up to date. A machine can have one updater for all users (the System scope),
// and each user can have an updater as well (the User scope). Other programs, such as browsers,
// call an updater through the proxy in lumet/updater/ipc/update_service_proxy.h, which also has a
// complete example.
//
// The workflow:
//
// 1. Tell the updater about your application. If the application is already installed, call
//    `RegisterApp`. Otherwise call `Install`, which downloads and installs it, or `RunInstaller`,
//    which runs an installer that you have on the disk. Both functions also register the
//    application.
// 2. From now on, the updater updates the application by itself: every few hours, it asks the
//    update server for new versions. Once an hour, it also checks whether the application still
//    exists at its `existence_checker_path`. If it doesn't, the updater removes the registration.
// 3. To update the application immediately, for example because a user has clicked on a button,
//    call `Update`. To find out only whether there is an update, call `CheckForUpdate`.
//
//   service->Update("com.example.notes", /*install_data_index=*/"",
//                   UpdateService_Priority::kForeground,
//                   UpdateService_PolicySameVersionUpdate::kNotAllowed, /*language=*/"",
//                   BindRepeating(&ShowProgress), BindOnce(&OnDone));
//
// An application ID such as "com.example.notes" is the name by which the update server knows the
// application. It has 1 to 256 characters of printable ASCII, doesn't contain "/" or "\", and
// doesn't begin with ".". Upper and lower case make no difference.
//
// `CheckForUpdate`, `Update`, `UpdateAll`, `Install` and `RunInstaller` report their progress to
// `state_update`, and at the end their result to `callback`. Before they start, they make the
// following checks, in this order. If a check fails, the call ends with the result on the left:
//
//   kEulaRequiredOrOemMode  The updater was installed with "--eularequired", and the user hasn't
//                           accepted the license agreement yet. `Install` and `RunInstaller` don't
//                           check this.
//   kInvalidArgument        The application ID isn't valid, or `install_data_index` is longer than
//                           `kMaxInstallDataIndexSize`.
//   kInvalidArgument        The application isn't registered. Only `CheckForUpdate` and `Update`
//                           check this.
//   kUpdateCheckFailed      The administrator of the machine has forbidden the call by a policy.
//                           `state_update` gets the state kUpdateError with `error_category` 7.
//
// All other results:
//
//   kSuccess            The call was carried out. This does NOT mean that an application was
//                       updated or installed. Look at the last state that `state_update` got for
//                       the application: kUpdated, kNoUpdate or kUpdateError. After
//                       `CheckForUpdate`, kUpdateAvailable means that there is an update.
//   kUpdateCheckFailed  Nothing was changed: the update server didn't respond, or its response was
//                       invalid.
//   kInstallFailed      The installer of `RunInstaller` has failed, or was cancelled before it
//                       started.
//   kServiceFailed      The application was installed, but its registration couldn't be written to
//                       the disk.
//   kUpdateCanceled     `CancelInstalls` was called before `Install` had started its work. A later
//                       cancellation ends the download: the result is kSuccess, and the last state
//                       is kUpdateError.
//   kUpdateInProgress   `Install` gave up because another update of the same application took too
//                       long.
//   kRetryLater         The user has too many unfinished calls. Or the update server is busy and
//                       has asked for a pause, which only affects calls with the priority
//                       kBackground.
//   kInactive           The active version of the updater can't be started. Several versions can
//                       be installed at the same time, but only the active version does any work.
//                       If it can't be started, another version refuses all calls.
//
// After a successful `Install` or `RunInstaller`, the application and its registration are on the
// disk, and a power failure doesn't undo them.
//
// `CheckForUpdate` and `Update` ignore the parameter `language`, and use the language with which
// the application is registered.
//
// Use the service on one sequence. All callbacks run there. Each `callback` runs exactly once,
// after the last state, and possibly before the called function returns. You may release the
// service while a call is running: the call continues.
class UpdateService : public base::RefCountedThreadSafe<UpdateService> {
 public:
  using StateChangeCallback = base::RepeatingCallback<void(const UpdateState&)>;
  using Callback = base::OnceCallback<void(UpdateService_Result)>;

  // Returns the version of the updater, or an invalid version if the active version can't be
  // started.
  virtual void GetVersion(base::OnceCallback<void(const base::Version&)> callback) = 0;

  // Reads the administrator's policies again. If the machine is enrolled in an organization's
  // cloud, a separate program, the enterprise companion, first fetches the policies from there.
  // `FetchPolicies` installs this program if it is missing.
  //
  // Returns 0 for success. In the User scope, does nothing and returns 0.
  virtual void FetchPolicies(PolicyFetchReason reason, base::OnceCallback<void(int)> callback) = 0;

  // Registers an application. If it is already registered, changes those values of the registration
  // that `request` contains. The updater ignores the application until a valid version is
  // registered.
  //
  // Runs `callback` with one of the values at the top of this file, when the registration is on the
  // disk.
  virtual void RegisterApp(const RegistrationRequest& request,
                           base::OnceCallback<void(int)> callback) = 0;

  // Returns the registered applications, sorted by application ID. The updater itself is one of
  // them.
  virtual void GetAppStates(base::OnceCallback<void(const std::vector<AppState>&)> callback) = 0;

  // Does the updater's regular work, which a timer starts every hour. Removes the registrations of
  // applications that no longer exist, deletes old files, and installs the applications that a
  // policy demands. Also updates all applications if the last update check was a few hours ago. If
  // this work is already running, it is done once more afterwards.
  virtual void RunPeriodicTasks(base::OnceClosure callback) = 0;

  // Asks the update server for an update, but doesn't install it. If there is an update, the last
  // state is kUpdateAvailable.
  virtual void CheckForUpdate(const std::string& app_id, UpdateService_Priority priority,
                              UpdateService_PolicySameVersionUpdate policy_same_version_update,
                              const std::string& language, StateChangeCallback state_update,
                              Callback callback) = 0;

  // Updates one application if the update server has an update. If other checks or updates are
  // running, waits until they have finished.
  //
  // `install_data_index` is usually empty. The update server can have several texts for the
  // application's installer, for example with different settings. `install_data_index` is the name
  // of the text that the installer gets.
  virtual void Update(const std::string& app_id, const std::string& install_data_index,
                      UpdateService_Priority priority,
                      UpdateService_PolicySameVersionUpdate policy_same_version_update,
                      const std::string& language, StateChangeCallback state_update,
                      Callback callback) = 0;

  // Updates all registered applications, with the priority kBackground. If a policy forbids updates
  // of an application, only the others are updated. Returns kInvalidArgument if the updater hasn't
  // registered itself yet, which it does in `RunPeriodicTasks`.
  virtual void UpdateAll(StateChangeCallback state_update, Callback callback) = 0;

  // Registers an application, downloads it and installs it, even if the same version is already
  // installed. Doesn't wait for calls that are about other applications. By calling this function,
  // you declare that the user has accepted the license agreement.
  //
  // If the installation fails, the new registration is removed again, unless `RegisterApp` has been
  // called for the application in the meantime. If the application was already registered, only the
  // `ap`, `install_id` and `lang` of its registration change.
  //
  // The application's installer gets the text `client_install_data`. If this is empty, the
  // installer gets the text that `install_data_index` selects, as in `Update`.
  virtual void Install(const RegistrationRequest& registration,
                       const std::string& client_install_data,
                       const std::string& install_data_index, UpdateService_Priority priority,
                       const std::string& language, StateChangeCallback state_update,
                       Callback callback) = 0;

  // Cancels the `Install` and `RunInstaller` calls for this application. An installer that is
  // already running isn't stopped. The callbacks of all these calls still run.
  virtual void CancelInstalls(const std::string& app_id) = 0;

  // Runs an installer that is on the disk, and registers the application if the installer succeeds.
  // `RunApplicationInstaller` in lumet/updater/installer/application_installer.h explains what an
  // installer can be, and how it gets `install_args` and `install_data`.
  //
  // `install_settings` is a JSON dictionary with these strings, which may be missing:
  //
  // - "installer_version" is the version that is registered. If it is missing, a new application is
  //   registered with version 0.0.0.0, so that the next update check finds an update. If the
  //   application is already registered, its version doesn't change.
  // - "installsource" is ignored.
  virtual void RunInstaller(const std::string& app_id, const base::FilePath& installer_path,
                            const std::string& install_args, const std::string& install_data,
                            const std::string& install_settings, const std::string& language,
                            StateChangeCallback state_update, Callback callback) = 0;

  virtual void GetUpdaterState(base::OnceCallback<void(const UpdaterState&)> callback) = 0;

  // Returns the policies that are in effect, and where each of them comes from, as JSON.
  virtual void GetPoliciesJson(base::OnceCallback<void(const std::string&)> callback) = 0;

 protected:
  friend class base::RefCountedThreadSafe<UpdateService>;
  virtual ~UpdateService() = default;
};

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_UPDATE_SERVICE_H_
