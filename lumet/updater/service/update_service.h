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

// Why policies are fetched. The numbers are those of the enterprise companion.
enum class PolicyFetchReason : int32_t { kUnspecified = 0, kScheduled = 18, kUserRequest = 21 };

// What `RegisterApp` answers. An updater that doesn't serve answers other numbers than these.
inline constexpr int kRegistrationSuccess = 0;
inline constexpr int kRegistrationError = 1;    // Refused.
inline constexpr int kRegisteredElsewhere = 2;  // Refused because of `keeps_place`.
// The disk is full, for example. The updater tries again as long as it runs.
inline constexpr int kRegistrationNotStored =
    static_cast<int>(UpdateService_Result::kServiceFailed);

// Longer than any that an update server gives.
inline constexpr size_t kMaxInstallDataIndexSize = 1024;

// Keeps the applications of one scope up to date. The server implements it, and so do its clients'
// proxies.
//
// An application comes to the updater through `RegisterApp`, if it is installed already, or through
// `Install` or `RunInstaller`. From then on `RunPeriodicTasks`, which is called every hour, updates
// it, and drops it once its existence checker is gone. Whoever can't wait calls `Update`:
//
//   service->Update("com.example.notes", "", UpdateService_Priority::kForeground,
//                   UpdateService_PolicySameVersionUpdate::kNotAllowed, "en",
//                   BindRepeating(&ShowProgress), BindOnce(&OnDone));
//
// Calls that take a `StateChangeCallback` go through the same steps, and end at the first that
// fails:
//
//   1. The three that look for updates are refused while a licence agreement is still to be
//      accepted: kEulaRequiredOrOemMode.
//   2. The id must pass `IsValidAppId`, and an install data index may have at most
//      `kMaxInstallDataIndexSize` bytes: kInvalidArgument. ASCII case makes no difference in ids.
//   3. Registrations are compared with what is installed, and policies are fetched. Neither can
//      fail the call.
//   4. What is to be checked or updated must be registered: kInvalidArgument.
//   5. Policy must allow it: kUpdateCheckFailed, after a state kUpdateError of category 7.
//   6. The work is done, and each application's states are reported, up to one of kUpdated,
//      kNoUpdate and kUpdateError.
//
// `language` is for installs. Checks and updates take the registered one, whatever they are given.
//
// kSuccess says that the update server has answered and that all its answers were dealt with. It
// does NOT say that an application was updated: a download or an installer that failed shows only
// in the final state.
//
// An `Install` or `RunInstaller` that succeeded is on the disk with its registration when it
// answers; if that couldn't be written, the answer is kServiceFailed.
//
// An updater that isn't the active version of its scope answers kInactive, -1 or something empty.
//
// Belongs to one sequence, on which all callbacks run. Every completion runs exactly once, after
// the last state, and possibly before the call returns. A call keeps the service alive until then.
class UpdateService : public base::RefCountedThreadSafe<UpdateService> {
 public:
  using StateChangeCallback = base::RepeatingCallback<void(const UpdateState&)>;
  using Callback = base::OnceCallback<void(UpdateService_Result)>;

  // The version of the updater that serves.
  virtual void GetVersion(base::OnceCallback<void(const base::Version&)> callback) = 0;

  // Brings the cloud's policies up to date, and installs the enterprise companion for that if need
  // be. Answers 0 for success, and at once in the User scope.
  virtual void FetchPolicies(PolicyFetchReason reason, base::OnceCallback<void(int)> callback) = 0;

  // Adds an application, or changes what `request` has a value for, and answers once that is on the
  // disk. Refused for an invalid id, and for an application on a read-only file system. It counts
  // as registered once it has a valid version.
  virtual void RegisterApp(const RegistrationRequest& request,
                           base::OnceCallback<void(int)> callback) = 0;

  // The registered applications, sorted by id.
  virtual void GetAppStates(base::OnceCallback<void(const std::vector<AppState>&)> callback) = 0;

  // Drops applications that are gone, updates the others if that is due, installs what policy
  // forces, and cleans up. Calls wait for each other.
  virtual void RunPeriodicTasks(base::OnceClosure callback) = 0;

  // Only asks the update server. The last state is kUpdateAvailable if there is an update.
  virtual void CheckForUpdate(const std::string& app_id, UpdateService_Priority priority,
                              UpdateService_PolicySameVersionUpdate policy_same_version_update,
                              const std::string& language, StateChangeCallback state_update,
                              Callback callback) = 0;

  // Updates one application. `install_data_index` names data that the update server holds for the
  // installer. Checks and updates run one after the other.
  virtual void Update(const std::string& app_id, const std::string& install_data_index,
                      UpdateService_Priority priority,
                      UpdateService_PolicySameVersionUpdate policy_same_version_update,
                      const std::string& language, StateChangeCallback state_update,
                      Callback callback) = 0;

  // Updates all applications in the background, the updater among them, which must be registered.
  // Leaves out steps 2 to 5: an application that policy holds back ends with kUpdateError.
  virtual void UpdateAll(StateChangeCallback state_update, Callback callback) = 0;

  // Registers an application and installs it from the update server, also over the same version,
  // without waiting for other calls. Counts as accepting the licence agreement. A new registration
  // stays only if the install succeeds, or if `RegisterApp` has been called for the application
  // meanwhile; of one that exists only channel tag, install id and language change. The installer
  // gets `client_install_data`, or else the server's.
  virtual void Install(const RegistrationRequest& registration,
                       const std::string& client_install_data,
                       const std::string& install_data_index, UpdateService_Priority priority,
                       const std::string& language, StateChangeCallback state_update,
                       Callback callback) = 0;

  // Asks the running `Install` calls for this id to stop. Each still completes.
  virtual void CancelInstalls(const std::string& app_id) = 0;

  // Runs an installer that is on the disk already; kInstallFailed if it fails. `install_settings`
  // is a JSON dictionary, whose "installer_version" becomes the registered version and whose
  // "installsource" is told to the update server. Without a version, a new application is
  // registered as out of date.
  virtual void RunInstaller(const std::string& app_id, const base::FilePath& installer_path,
                            const std::string& install_args, const std::string& install_data,
                            const std::string& install_settings, const std::string& language,
                            StateChangeCallback state_update, Callback callback) = 0;

  virtual void GetUpdaterState(base::OnceCallback<void(const UpdaterState&)> callback) = 0;

  // The policies in force and where each comes from.
  virtual void GetPoliciesJson(base::OnceCallback<void(const std::string&)> callback) = 0;

 protected:
  friend class base::RefCountedThreadSafe<UpdateService>;
  virtual ~UpdateService() = default;
};

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_UPDATE_SERVICE_H_
