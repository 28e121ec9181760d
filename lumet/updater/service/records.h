#ifndef LUMET_UPDATER_SERVICE_RECORDS_H_
#define LUMET_UPDATER_SERVICE_RECORDS_H_

#include <stdint.h>

#include <iosfwd>
#include <optional>
#include <string>
#include <vector>

#include "base/files/file_path.h"
#include "base/time/time.h"

// The types that `UpdateService` uses for its parameters and results. Strings are UTF-8. Versions
// are strings such as "1.2.3".
namespace updater {

// The result of a call. update_service.h explains when each value is returned.
enum class UpdateService_Result : int32_t {
  kSuccess = 0,
  kUpdateInProgress = 1,
  kUpdateCanceled = 2,
  kRetryLater = 3,
  kServiceFailed = 4,
  kUpdateCheckFailed = 5,
  kAppNotFound = 6,
  kInvalidArgument = 7,
  kInactive = 8,
  kIPCConnectionFailed = 9,
  kInstallFailed = 10,
  kPermissionDenied = 11,
  kUnknown = 12,
  kServiceStopped = 13,
  kEulaRequiredOrOemMode = 14,
  kFetchPoliciesFailed = 15,
};

// The step that an update or installation has reached. No other step follows kUpdated, kNoUpdate or
// kUpdateError.
enum class UpdateState_State : int32_t {
  kUnknown = 0,
  kNotStarted = 1,
  kCheckingForUpdates = 2,
  kUpdateAvailable = 3,
  kDownloading = 4,
  kInstalling = 5,
  kUpdated = 6,
  kNoUpdate = 7,
  kUpdateError = 8,
  kDecompressing = 9,
  kPatching = 10,
};

enum class UpdateService_Priority : int32_t {
  kUnknown = 0,
  kBackground = 1,
  kForeground = 2,  // A user is waiting for the result.
};

// Whether an update may reinstall the version that is already installed.
enum class UpdateService_PolicySameVersionUpdate : int32_t { kNotAllowed = 0, kAllowed = 1 };

// These operators write the name of the value, such as "kSuccess".
std::ostream& operator<<(std::ostream& out, UpdateService_Result result);
std::ostream& operator<<(std::ostream& out, UpdateState_State state);
std::ostream& operator<<(std::ostream& out, UpdateService_PolicySameVersionUpdate policy);

// What an application or its installer tells the updater about the application. If the application
// is already registered, `RegisterApp` changes those values that aren't empty in the request.
struct RegistrationRequest {
  std::string app_id;
  std::string brand_code;     // Ignored if the application already has a brand code.
  base::FilePath brand_path;  // A property list with the brand code under "VDBrandID".
  std::string ap;             // The release channel, such as "beta".
  std::string version;        // The installed version.
  // The application's folder or another path that exists only while the application is installed.
  // If nothing is there any more, the updater removes the registration.
  base::FilePath existence_checker_path;
  std::string user_id;
  // The application's own property lists, if it has any. The updater reads the current `ap` from
  // the key `ap_key` in the file `ap_path`, and the current version from `version_key` in
  // `version_path`.
  std::optional<base::FilePath> ap_path;
  std::optional<std::string> ap_key;
  std::optional<base::FilePath> version_path;
  std::optional<std::string> version_key;
  std::optional<std::string> install_id;
  std::optional<std::string> lang;
  // Dates, as day numbers that the update server has assigned: the last day on which the server
  // heard that the application is in use, the last day on which it heard that the application is
  // installed, and the day of the installation. Leave these values empty for a new application.
  std::optional<int32_t> date_last_active;
  std::optional<int32_t> date_last_roll_call;
  std::optional<int32_t> install_date;
  std::optional<std::string> cohort;
  std::optional<std::string> cohort_name;
  std::optional<std::string> cohort_hint;
  // If this is true, and the application is already registered without a path, or with another path
  // at which it may still exist, `RegisterApp` changes nothing and returns `kRegisteredElsewhere`.
  // Other functions ignore this value. It isn't part of the message format in registration_wire.h,
  // but is sent as a separate parameter.
  bool keeps_place = false;
};

// A registered application. `RegistrationRequest` explains the members.
struct AppState {
  std::string app_id;  // In lower case.
  std::string version;
  std::string ap;
  std::string brand_code;
  base::FilePath brand_path;
  base::FilePath existence_checker_path;
  std::optional<base::FilePath> ap_path;
  std::optional<std::string> ap_key;
  std::optional<base::FilePath> version_path;
  std::optional<std::string> version_key;
  std::optional<std::string> cohort;
};

// The progress of an application within an update, an installation or an update check.
struct UpdateState {
  std::string app_id;
  UpdateState_State state = UpdateState_State::kUnknown;
  // The version that the update server offers. If it offers none (kNoUpdate), this is the installed
  // version. Empty until the server has answered.
  std::string next_version;
  // These three numbers are -1 while they aren't known.
  int64_t downloaded_bytes = -1;
  int64_t total_bytes = -1;
  int8_t install_progress = -1;  // In percent.
  // Why the update has failed, if `state` is kUpdateError. `error_category` says which part has
  // failed, and decides what `error_code` means:
  //
  //   1  the download of the package
  //   2  the unpacking of the package
  //   3  the installation
  //   4  the update was cancelled, or the application can't be updated at the moment
  //   5  the update check
  //   7  a policy of the administrator forbids the call
  //
  // components/update_client/model/errors.h explains the error codes.
  int32_t error_category = 0;
  int32_t error_code = 0;
  int32_t extra_code1 = 0;  // A detail, such as the exit code of an installer.
  // A message from the installer to the user, and a command that the user may want to run after the
  // installation. Both are usually empty.
  std::string installer_text;
  std::string installer_cmd_line;
};

// The state of the updater itself.
struct UpdaterState {
  std::string updater_version;
  // The folder names of the other installed versions of the updater.
  std::vector<std::string> executable_dir_names;
  base::Time last_checked;  // When an update check of all applications last succeeded.
  base::Time last_started;  // When the hourly tasks last started.
};

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_RECORDS_H_
