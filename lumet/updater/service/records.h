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

// The step that an update or installation has reached. kUpdated, kNoUpdate and kUpdateError are
// always the last one.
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

// Whether an update may install the version that is already installed once more.
enum class UpdateService_PolicySameVersionUpdate : int32_t { kNotAllowed = 0, kAllowed = 1 };

// These operators write the name of the value, such as "kSuccess".
std::ostream& operator<<(std::ostream& out, UpdateService_Result result);
std::ostream& operator<<(std::ostream& out, UpdateState_State state);
std::ostream& operator<<(std::ostream& out, UpdateService_PolicySameVersionUpdate policy);

// What an application or its installer tells the updater about the application. `RegisterApp`
// doesn't change registered values for which the request has an empty string or std::nullopt.
struct RegistrationRequest {
  std::string app_id;
  std::string brand_code;     // Ignored if the application already has a brand code.
  base::FilePath brand_path;  // A property list that contains the brand code.
  std::string ap;             // The release channel, such as "beta".
  std::string version;        // The installed version.
  // The application is installed as long as this path exists.
  base::FilePath existence_checker_path;
  std::string user_id;
  // Property lists of the application, and the keys under which they contain its current `ap` and
  // version.
  std::optional<base::FilePath> ap_path;
  std::optional<std::string> ap_key;
  std::optional<base::FilePath> version_path;
  std::optional<std::string> version_key;
  std::optional<std::string> install_id;
  std::optional<std::string> lang;
  // Dates, as day numbers that the update server has assigned.
  std::optional<int32_t> date_last_active;
  std::optional<int32_t> date_last_roll_call;
  std::optional<int32_t> install_date;
  std::optional<std::string> cohort;
  std::optional<std::string> cohort_name;
  std::optional<std::string> cohort_hint;
  // Refuses the registration if the application is registered with another path and still exists
  // there. Only `UpdateService::RegisterApp` checks this value. It isn't part of the message format
  // in registration_wire.h, but is sent as a separate parameter.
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

// One step of an update or installation.
struct UpdateState {
  std::string app_id;
  UpdateState_State state = UpdateState_State::kUnknown;
  std::string next_version;  // The version that is being installed, or empty if it isn't known yet.
  // -1 if unknown.
  int64_t downloaded_bytes = -1;
  int64_t total_bytes = -1;
  int8_t install_progress = -1;  // In percent.
  // The reason for a failure. `error_category` says what kind of code `error_code` is. The category
  // 0 means that there was no error.
  int32_t error_category = 0;
  int32_t error_code = 0;
  int32_t extra_code1 = 0;  // For a failed installer, its exit code or an `errno` value.
  // A message from the installer for the user, and a command that should be run after the
  // installation.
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
