#include "lumet/updater/state/persisted_data.h"

#include <utility>

#include "base/diagnostics/logging.h"
#include "base/functional/bind.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"
#include "lumet/updater/history/events.h"
#include "lumet/updater/util/app_id.h"

namespace updater {
namespace {

using update_client::kPersistedAppsKey;
using update_client::kPersistedDataPreference;

// Never rename a key or change the meaning of its value: older and newer versions of the updater
// use the same prefs files.
constexpr char kHadApps[] = "had_apps";
constexpr char kNextLoggingAttemptTime[] = "next_logging_attempt_time";
constexpr char kLastChecked[] = "last_checked";
constexpr char kLastStarted[] = "last_started";
constexpr char kLastOsVersion[] = "last_os_version";
constexpr char kLoggingCookie[] = "remote_logging_cookie";
constexpr char kCookieValue[] = "value";
constexpr char kCookieExpiration[] = "expiration";

// The updater's own keys in the record of an application. Never rename a key or change the meaning
// of its value. The update client's keys are in components/update_client/stores/persisted_data.cc.
constexpr char kVersionPath[] = "pv_path";
constexpr char kVersionKey[] = "pv_key";
constexpr char kAP[] = "ap";
constexpr char kAPPath[] = "ap_path";
constexpr char kAPKey[] = "ap_key";
constexpr char kBrandCode[] = "bc";
constexpr char kBrandPath[] = "bp";
constexpr char kExistenceCheckerPath[] = "ecp";
constexpr char kLang[] = "lang";

// JSON strings can only contain UTF-8, so other paths are stored as {"hex": "2F..."}. Old versions
// of the updater don't know this format, and read it as an empty path. This does no harm, since
// they never treat an application without a path as uninstalled.
constexpr char kPathInHex[] = "hex";

prefs::PrefService& Required(prefs::PrefService* pref_service) {
  CHECK(pref_service);
  return *pref_service;
}

bool IsUsable(const std::optional<std::string>& text) {
  return text && !text->empty() && text->size() <= kMaxAppTextSize;
}

}  // namespace

void PersistedData::RegisterPrefs(prefs::PrefRegistry& registry) {
  registry.RegisterPref(kHadApps, false);
  registry.RegisterPref(kEulaRequired, false);
  registry.RegisterTimePref(kNextLoggingAttemptTime);
  registry.RegisterTimePref(kLastChecked);
  registry.RegisterTimePref(kLastStarted);
  registry.RegisterPref(kLastOsVersion, "");
  registry.RegisterPref(kLoggingCookie, base::Value::Dict());
}

PersistedData::PersistedData(UpdaterScope scope, prefs::PrefService* pref_service,
                             std::unique_ptr<update_client::ActivityDataService> activity)
    : UpdateClientPersistedData(base::BindRepeating([pref_service] { return pref_service; }),
                                std::move(activity)),
      scope_(scope),
      pref_service_(Required(pref_service)) {
  WriteToHistory();
}

void PersistedData::WriteToHistory() const {
  PersistedDataEvent event;
  for (const std::string& id : GetAppIds()) {
    event.registered_apps.push_back(
        {id, GetProductVersion(id).GetString(), GetCohort(id), GetBrandCode(id)});
  }
  event.eula_required = GetEulaRequired();
  event.last_checked = GetLastChecked();
  event.last_started = GetLastStarted();
  WriteAsync(event);
}

void PersistedData::RegisterApp(const RegistrationRequest& request) {
  const std::string& id = request.app_id;
  VLOG(2) << "RegisterApp: Registering " << id;
  if (const base::Version version(request.version);
      version.IsValid() && IsUsable(request.version)) {
    VLOG(2) << "RegisterApp: app version " << version;
    SetProductVersion(id, version);
  }

  const std::pair<const char*, base::FilePath> paths[] = {
      {kVersionPath, request.version_path.value_or(base::FilePath())},
      {kExistenceCheckerPath, request.existence_checker_path},
      {kBrandPath, request.brand_path},
      {kAPPath, request.ap_path.value_or(base::FilePath())}};
  // If the application has moved, property lists in its old folder no longer describe it.
  const base::FilePath old_folder = GetExistenceCheckerPath(id);
  const base::FilePath& folder = request.existence_checker_path;
  const auto is_left_behind = [&](const base::FilePath& path) {
    return !folder.empty() && old_folder.IsParent(path) && !folder.IsParent(path);
  };
  for (const auto& [key, path] : paths) {
    if (!path.empty() || is_left_behind(GetPath(id, key))) SetPath(id, key, path);
  }
  const std::pair<const char*, std::string> texts[] = {
      {kVersionKey, request.version_key.value_or("")},
      {kLang, request.lang.value_or("")},
      {kAP, request.ap},
      {kAPKey, request.ap_key.value_or("")}};
  for (const auto& [key, text] : texts) {
    if (IsUsable(text)) SetValue(id, key, base::Value(text));
  }
  if (IsUsable(request.user_id)) SetUserId(id, request.user_id);
  if (IsUsable(request.brand_code)) SetBrandCode(id, request.brand_code);

  if (request.date_last_active || GetDateLastActive(id) == update_client::kDateUnknown)
    SetDateLastActive(id, request.date_last_active.value_or(update_client::kDateFirstTime));
  if (request.date_last_roll_call || GetDateLastRollCall(id) == update_client::kDateUnknown)
    SetDateLastRollCall(id, request.date_last_roll_call.value_or(update_client::kDateFirstTime));
  if (request.install_date) SetInstallDate(id, *request.install_date);

  if (IsUsable(request.cohort)) SetCohort(id, *request.cohort);
  if (IsUsable(request.cohort_name)) SetCohortName(id, *request.cohort_name);
  if (IsUsable(request.cohort_hint)) SetCohortHint(id, *request.cohort_hint);
  if (IsUsable(request.install_id)) SetInstallId(id, *request.install_id);
}

const base::Value::Dict* PersistedData::FindApps() const {
  return pref_service_.GetDict(kPersistedDataPreference).FindDict(kPersistedAppsKey);
}

std::vector<std::string> PersistedData::GetAppIds() const {
  std::vector<std::string> ids;
  if (const base::Value::Dict* apps = FindApps()) {
    for (const auto [id, record] : *apps) {
      if (IsRegistered(id)) ids.push_back(id);
    }
  }
  return ids;
}

bool PersistedData::HasApp(const std::string& id) const {
  const base::Value::Dict* apps = FindApps();
  return apps && apps->contains(base::ToLowerASCII(id));
}

bool PersistedData::RemoveApp(const std::string& id) {
  if (!HasApp(id)) return false;
  prefs::ScopedDictPrefUpdate update(pref_service_, kPersistedDataPreference);
  return update.Get().EnsureDict(kPersistedAppsKey).Remove(base::ToLowerASCII(id));
}

std::optional<base::Value::Dict> PersistedData::GetRecord(const std::string& id) const {
  const base::Value::Dict* record =
      update_client::FindAppKey(id, pref_service_.GetDict(kPersistedDataPreference));
  return record ? std::optional(record->Clone()) : std::nullopt;
}

void PersistedData::PutRecord(const std::string& id, std::optional<base::Value::Dict> record) {
  RemoveApp(id);
  if (!record) return;
  prefs::ScopedDictPrefUpdate update(pref_service_, kPersistedDataPreference);
  update.Get().EnsureDict(kPersistedAppsKey).Set(base::ToLowerASCII(id), std::move(*record));
}

const base::Value* PersistedData::FindValue(const std::string& id, std::string_view key) const {
  const base::Value::Dict* app =
      update_client::FindAppKey(id, pref_service_.GetDict(kPersistedDataPreference));
  return app ? app->Find(key) : nullptr;
}

// If there is no record for `id` yet, creates one without an install date, since the application
// may not be installed yet. The update client's own setters would add an install date.
void PersistedData::SetValue(const std::string& id, std::string_view key, base::Value value) {
  prefs::ScopedDictPrefUpdate update(pref_service_, kPersistedDataPreference);
  update.Get()
      .EnsureDict(kPersistedAppsKey)
      .EnsureDict(base::ToLowerASCII(id))
      .Set(key, std::move(value));
}

std::string PersistedData::GetText(const std::string& id, std::string_view key) const {
  const base::Value* value = FindValue(id, key);
  return value && value->type() == base::Value::Type::kString ? value->GetString() : std::string();
}

base::FilePath PersistedData::GetPath(const std::string& id, std::string_view key) const {
  const base::Value* value = FindValue(id, key);
  const base::Value::Dict* encoded = value ? value->GetIfDict() : nullptr;
  const std::string* digits = encoded ? encoded->FindString(kPathInHex) : nullptr;
  std::vector<uint8_t> bytes;
  if (digits && base::HexStringToBytes(*digits, &bytes))
    return base::FilePath(std::string(bytes.begin(), bytes.end()));
  return base::FilePath(GetText(id, key));
}

void PersistedData::SetPath(const std::string& id, std::string_view key,
                            const base::FilePath& path) {
  if (base::IsStringUTF8(path.value())) return SetValue(id, key, base::Value(path.value()));
  SetValue(id, key,
           base::Value(base::Value::Dict().Set(kPathInHex,
                                               base::HexEncode(base::AsByteSpan(path.value())))));
}

base::FilePath PersistedData::GetProductVersionPath(const std::string& id) const {
  return GetPath(id, kVersionPath);
}

void PersistedData::SetProductVersionPath(const std::string& id, const base::FilePath& path) {
  SetPath(id, kVersionPath, path);
}

std::string PersistedData::GetProductVersionKey(const std::string& id) const {
  return GetText(id, kVersionKey);
}

std::string PersistedData::GetAP(const std::string& id) const { return GetText(id, kAP); }

base::FilePath PersistedData::GetAPPath(const std::string& id) const {
  return GetPath(id, kAPPath);
}

void PersistedData::SetAPPath(const std::string& id, const base::FilePath& path) {
  SetPath(id, kAPPath, path);
}

std::string PersistedData::GetAPKey(const std::string& id) const { return GetText(id, kAPKey); }

std::string PersistedData::GetBrandCode(const std::string& id) const {
  return GetText(id, kBrandCode);
}

void PersistedData::SetBrandCode(const std::string& id, const std::string& brand_code) {
  if (GetBrandCode(id).empty()) SetValue(id, kBrandCode, base::Value(brand_code));
}

base::FilePath PersistedData::GetBrandPath(const std::string& id) const {
  return GetPath(id, kBrandPath);
}

void PersistedData::SetBrandPath(const std::string& id, const base::FilePath& path) {
  SetPath(id, kBrandPath, path);
}

base::FilePath PersistedData::GetExistenceCheckerPath(const std::string& id) const {
  return GetPath(id, kExistenceCheckerPath);
}

void PersistedData::SetExistenceCheckerPath(const std::string& id, const base::FilePath& path) {
  SetPath(id, kExistenceCheckerPath, path);
}

std::string PersistedData::GetLang(const std::string& id) const { return GetText(id, kLang); }

bool PersistedData::GetEulaRequired() const { return pref_service_.GetBoolean(kEulaRequired); }

void PersistedData::SetEulaRequired(bool required) { pref_service_.Set(kEulaRequired, required); }

bool PersistedData::GetHadApps() const { return pref_service_.GetBoolean(kHadApps); }

void PersistedData::NoteApp(const std::string& id) {
  if (!IsUpdaterOrCompanionApp(id)) pref_service_.Set(kHadApps, true);
}

base::Time PersistedData::GetLastChecked() const { return pref_service_.GetTime(kLastChecked); }

void PersistedData::SetLastChecked(base::Time time) { pref_service_.SetTime(kLastChecked, time); }

base::Time PersistedData::GetLastStarted() const { return pref_service_.GetTime(kLastStarted); }

void PersistedData::SetLastStarted(base::Time time) { pref_service_.SetTime(kLastStarted, time); }

base::Time PersistedData::GetNextLoggingAttemptTime() const {
  return pref_service_.GetTime(kNextLoggingAttemptTime);
}

void PersistedData::SetNextLoggingAttemptTime(base::Time time) {
  pref_service_.SetTime(kNextLoggingAttemptTime, time);
}

std::optional<RemoteLoggingCookie> PersistedData::GetRemoteLoggingCookie() const {
  const base::Value::Dict& cookie = pref_service_.GetDict(kLoggingCookie);
  const std::string* value = cookie.FindString(kCookieValue);
  const std::optional<int64_t> expiration = base::ValueToInt64(cookie.Find(kCookieExpiration));
  if (!value || !expiration) return std::nullopt;
  return RemoteLoggingCookie{*value, base::Time::FromInternalValue(*expiration)};
}

void PersistedData::SetRemoteLoggingCookie(const RemoteLoggingCookie& cookie) {
  pref_service_.Set(
      kLoggingCookie,
      base::Value::Dict()
          .Set(kCookieValue, cookie.value)
          .Set(kCookieExpiration, base::Int64ToValue(cookie.expiration.ToInternalValue())));
}

void PersistedData::ClearRemoteLoggingCookie() { pref_service_.ClearPref(kLoggingCookie); }

}  // namespace updater
