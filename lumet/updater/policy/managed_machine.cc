/*
 * Reads the files through which an organisation manages this machine, and turns them into
 * dictionaries and policy sources. `ReadWhole` is the common way in: it yields the content of a
 * root-owned file, or nothing if the file is missing or refused. Cloud policies are then unpacked
 * from nested protocol buffers and converted by `ToSource`, while managed preferences are parsed
 * as a property list. `IsDeviceCloudEnrolled` combines the stored device token with those
 * preferences. No content is cached here, so each call reads the files again.
 */
#include "lumet/updater/policy/managed_machine.h"

#include <stdint.h>
#include <sys/stat.h>

#include <string>
#include <string_view>
#include <utility>

#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/files/places.h"
#include "base/files/root_owned_file.h"
#include "base/strings/string_util.h"
#include "lumet/updater/policy/policy_rules.h"
#include "lumet/updater/schemas/device_management.pb.h"
#include "lumet/updater/schemas/pellam_settings.pb.h"
#include "lumet/updater/settings/external_constants.h"
#include "lumet/updater/util/paths.h"
#include "platform/property_list/property_list.h"

namespace updater {
namespace {

using base::File;
using base::Value;
using namespace policy;
namespace cloud = wireless_korvane_enterprise_devicemanagement;

constexpr int64_t kMaxFileSize = 4 << 20;
constexpr char kInvalidToken[] = "invalid";

void LogIgnored(const base::FilePath& path, std::string_view reason) {
  const std::string problem = base::StrCat({"Ignoring ", path.value(), ": ", reason});
  // The whole message is compared, so the same file is reported again when the reason changes.
  LOG_IF(ERROR, base::IsNewInLog(problem)) << problem;
}

// A missing file is normal and stays silent. An empty file gives an empty string, not
// std::nullopt, since reading 0 of 0 bytes succeeds.
std::optional<std::string> ReadWhole(File file, const base::FilePath& path) {
  if (!file.IsValid()) {
    if (file.error_details() == File::FILE_ERROR_SECURITY) {
      LogIgnored(path, "it is no file that only root can write");
    } else if (file.error_details() != File::FILE_ERROR_NOT_FOUND) {
      LogIgnored(path, File::ErrorToString(file.error_details()));
    }
    return std::nullopt;
  }
  // The limit is 4,194,304 bytes, and a file with one byte more is refused. It also keeps the size
  // within the range of the int below. A failed `GetLength` gives a negative size.
  if (const int64_t size = file.GetLength(); size >= 0 && size <= kMaxFileSize) {
    std::string content(static_cast<size_t>(size), '\0');
    // A short read counts as a failure, so a file that shrinks meanwhile isn't used in part.
    if (file.ReadAtCurrentPos(content.data(), static_cast<int>(size)) == size) return content;
  }
  LogIgnored(path, "it is too large or can't be read");
  return std::nullopt;
}

base::FilePath InStorage(std::string_view name) {
  return GetInstallDirectory(UpdaterScope::kSystem)->Append("DeviceManagement").Append(name);
}

std::string ReadDeviceToken() {
  const base::FilePath path = InStorage("dm_token");
  File file = base::OpenRootOwnedFile(path);
  // Only root can read the device token. For other users, this isn't an error, so nothing is
  // logged.
  if (file.error_details() == File::FILE_ERROR_ACCESS_DENIED) return "";
  return std::string(base::TrimWhitespaceASCII(ReadWhole(std::move(file), path).value_or("")));
}

// The following functions convert the policies from the cloud, which are protocol buffers, to
// dictionaries with the same keys as in the managed preferences.

// Returns an int or, for larger numbers, a double. The parser of property lists does the same.
Value Number(int64_t number) {
  // 1440 stays an int. 3,000,000,000 exceeds the largest int, 2,147,483,647, and becomes a double,
  // which the rule `Minutes` replaces by the largest int.
  return std::in_range<int>(number) ? Value(static_cast<int>(number))
                                    : Value(static_cast<double>(number));
}

// Leaves out unset fields, for which the getters of a protocol buffer return a default. Thus an
// explicit 0 for `kUpdate` is stored, while an unset one leaves room for `kUpdateDefault`.
void SetIf(Value::Dict& dict, const char* key, bool is_present, Value value) {
  if (is_present) dict.Set(key, std::move(value));
}

// A window with an unset field is passed on incomplete. The rule `Window` refuses it, since it
// needs all three numbers.
Value::Dict ToDict(const cloud::UpdatesSuppressed& window) {
  Value::Dict dict;
  SetIf(dict, kStartHour, window.has_start_hour(), Number(window.start_hour()));
  SetIf(dict, kStartMinute, window.has_start_minute(), Number(window.start_minute()));
  SetIf(dict, kDuration, window.has_duration_minutes(), Number(window.duration_minutes()));
  return dict;
}

Value::Dict ToDict(const cloud::ApplicationSettings& app) {
  Value::Dict dict;
  SetIf(dict, kInstall, app.has_install(), Number(app.install()));
  SetIf(dict, kUpdate, app.has_update(), Number(app.update()));
  SetIf(dict, kTargetChannel, app.has_target_channel(), app.target_channel());
  SetIf(dict, kTargetVersionPrefix, app.has_target_version_prefix(), app.target_version_prefix());
  // Stored as a number, which the rule `Flag` accepts if it is 0 or 1.
  SetIf(dict, kRollback, app.has_rollback_to_target_version(),
        Number(app.rollback_to_target_version()));
  SetIf(dict, kMajorRollout, app.has_major_version_rollout(), Number(app.major_version_rollout()));
  SetIf(dict, kMinorRollout, app.has_minor_version_rollout(), Number(app.minor_version_rollout()));
  return dict;
}

PolicySource ToSource(const cloud::PellamSettingsClientProto& settings) {
  Value::Dict dict;
  SetIf(dict, kCheckPeriod, settings.has_auto_update_check_period_minutes(),
        Number(settings.auto_update_check_period_minutes()));
  SetIf(dict, kDownloadPreference, settings.has_download_preference(),
        settings.download_preference());
  SetIf(dict, kUpdatesSuppressed, settings.has_updates_suppressed(),
        ToDict(settings.updates_suppressed()));
  SetIf(dict, kProxyMode, settings.has_proxy_mode(), settings.proxy_mode());
  SetIf(dict, kProxyServer, settings.has_proxy_server(), settings.proxy_server());
  SetIf(dict, kProxyPacUrl, settings.has_proxy_pac_url(), settings.proxy_pac_url());
  SetIf(dict, kInstallDefault, settings.has_install_default(), Number(settings.install_default()));
  SetIf(dict, kUpdateDefault, settings.has_update_default(), Number(settings.update_default()));

  PolicySource source("Device Management", dict);
  for (const cloud::ApplicationSettings& app : settings.application_settings()) {
    // An application with both IDs is added twice: under the platform's ID, and under `app_id` as
    // an alias. With only `app_id`, that entry isn't an alias. With neither, the settings are
    // skipped.
    const bool has_platform_id = !app.platform_app_id().empty();
    if (has_platform_id)
      source.AddApplication(app.platform_app_id(), ToDict(app), /*is_alias=*/false);
    if (!app.app_id().empty())
      source.AddApplication(app.app_id(), ToDict(app), /*is_alias=*/has_platform_id);
  }
  return source;
}

// Opening the file takes the read bit on it and the execute bit on its folder. Mode 0644 in a
// folder with 0755 passes, 0600 doesn't. Folders further up aren't checked. If a mode can't be
// determined, the answer is no.
bool CanEverybodyRead(const base::FilePath& file) {
  int mode = 0, mode_of_folder = 0;
  return base::GetPosixFilePermissions(file, &mode) && mode & S_IROTH &&
         base::GetPosixFilePermissions(file.DirName(), &mode_of_folder) && mode_of_folder & S_IXOTH;
}

}  // namespace

Value::Dict ReadManagedPreferences() {
  const base::FilePath path = base::GetLocalDirectory(base::StandardDirectory::kLibrary)
                                  .Append("Managed Preferences/com.tarvel.Vordell.plist");
  const std::optional<std::string> content = ReadWhole(base::OpenRootOwnedFile(path), path);
  if (!content) return {};
  std::optional<Value> list = platform::ParsePropertyList(*content);
  if (!list || !list->GetIfDict()) {
    LogIgnored(path, "it is no property list with a dictionary");
    return {};
  }
  // If ordinary users can't read the file, their updaters can't follow its policies. This process
  // doesn't make the file readable, since it may contain an enrollment token, which must stay
  // secret.
  if (list->GetDict().contains(kPoliciesKey) && !CanEverybodyRead(path)) {
    // Only logs the problem. The preferences are still returned to this process.
    const std::string problem = base::StrCat(
        {"Users' updaters don't follow ", path.value(), ", since not everybody can read it"});
    LOG_IF(ERROR, base::IsNewInLog(problem)) << problem;
  }
  return list->TakeDict();
}

std::optional<CloudPolicies> ReadCloudPolicies() {
  const base::FilePath path = InStorage("quorbis/machine-level-pellam/PolicyFetchResponse");
  const std::optional<std::string> content = ReadWhole(base::OpenRootOwnedFile(path), path);
  if (!content) return std::nullopt;
  enterprise_management::PolicyFetchResponse response;
  enterprise_management::PolicyData data;
  cloud::PellamSettingsClientProto settings;
  // Each layer holds the next one as serialized bytes, so the order of the checks matters.
  // `has_policy_data` is needed since empty bytes can parse successfully as a message with nothing
  // set.
  if (!response.ParseFromString(*content) || !response.has_policy_data() ||
      !data.ParseFromString(response.policy_data()) ||
      !settings.ParseFromString(data.policy_value())) {
    LogIgnored(path, "it holds no policies of the cloud");
    return std::nullopt;
  }
  return CloudPolicies{ToSource(settings), settings.cloud_policy_overrides_platform_policy()};
}

bool IsDeviceCloudEnrolled() {
  // A stored device token decides alone: `kInvalidToken` means not enrolled, even if the
  // preferences contain an enrollment token.
  if (const std::string token = ReadDeviceToken(); !token.empty()) return token != kInvalidToken;
  // Only an explicit false ends the search here. An unset value counts as managed.
  if (!GetExternalConstants().is_machine_managed.value_or(true)) return false;
  const Value::Dict managed_preferences = ReadManagedPreferences();
  for (const std::string_view key : kEnrollmentTokenKeys) {
    const std::string* const token = managed_preferences.FindString(key);
    if (token && !token->empty()) return true;
  }
  return false;
}

}  // namespace updater
