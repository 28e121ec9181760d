#ifndef LUMET_UPDATER_SERVICE_RECORDS_H_
#define LUMET_UPDATER_SERVICE_RECORDS_H_

#include <stdint.h>

#include <iosfwd>
#include <optional>
#include <string>
#include <vector>

#include "base/files/file_path.h"
#include "base/time/time.h"

// What the update service and its callers tell each other. Texts are UTF-8, and versions are dotted
// text. Members without a value are absent, which is not the same as empty or 0.
namespace updater {

// How a call ended.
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

// How far an update has come. Nothing follows kUpdated, kNoUpdate and kUpdateError.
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
  kForeground = 2,  // Somebody waits for it.
};

// Whether the installed version may be installed once more.
enum class UpdateService_PolicySameVersionUpdate : int32_t { kNotAllowed = 0, kAllowed = 1 };

// These write the name, such as "kSuccess".
std::ostream& operator<<(std::ostream& out, UpdateService_Result result);
std::ostream& operator<<(std::ostream& out, UpdateState_State state);
std::ostream& operator<<(std::ostream& out, UpdateService_PolicySameVersionUpdate policy);

// What an application, or its installer, says when it asks to be kept up to date.
struct RegistrationRequest {
  std::string app_id;
  std::string brand_code;                 // Never replaces one that is already known.
  base::FilePath brand_path;              // The property list with the brand code.
  std::string ap;                         // The channel tag.
  std::string version;                    // The installed one.
  base::FilePath existence_checker_path;  // As long as it exists, the application is installed.
  std::string user_id;
  // The property lists, and the keys in them, that tell the current channel tag and version.
  std::optional<base::FilePath> ap_path;
  std::optional<std::string> ap_key;
  std::optional<base::FilePath> version_path;
  std::optional<std::string> version_key;
  std::optional<std::string> install_id;
  std::optional<std::string> lang;
  // Day numbers of the server's calendar.
  std::optional<int32_t> date_last_active;
  std::optional<int32_t> date_last_roll_call;
  std::optional<int32_t> install_date;
  std::optional<std::string> cohort;
  std::optional<std::string> cohort_name;
  std::optional<std::string> cohort_hint;
  // Heeded by `UpdateService::RegisterApp` only, beside whose request it travels: refuses an id
  // that is registered with another place, unless nothing lies there any more.
  bool keeps_place = false;
};

// A registered application, with the members that `RegistrationRequest` explains.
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

// A step of an update or installation.
struct UpdateState {
  std::string app_id;
  UpdateState_State state = UpdateState_State::kUnknown;
  std::string next_version;  // What is being installed, if that is known.
  // -1 where unknown.
  int64_t downloaded_bytes = -1;
  int64_t total_bytes = -1;
  int8_t install_progress = -1;  // In percent.
  // What went wrong: the codes belong to the category, and category 0 means nothing.
  int32_t error_category = 0;
  int32_t error_code = 0;
  int32_t extra_code1 = 0;  // From an installer: its exit code, or the system's error number.
  // What the installer wants to be shown and started afterwards.
  std::string installer_text;
  std::string installer_cmd_line;
};

// The updater that serves.
struct UpdaterState {
  std::string updater_version;
  std::vector<std::string> executable_dir_names;  // One for each other installed version.
  base::Time last_checked;  // When a check of all applications last succeeded.
  base::Time last_started;  // When the periodic tasks last began.
};

}  // namespace updater

#endif  // LUMET_UPDATER_SERVICE_RECORDS_H_
