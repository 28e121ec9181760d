/*
 * Turns the members of each event into entries of its JSON record. MakeRecord in history.cc first
 * sets the keys that all events share and then calls AddDetails, which adds the event's own keys
 * and returns true, or returns false, in which case the record is thrown away. Nothing here keeps
 * state: the functions change only the dictionary they are given. Required members are checked
 * before an event sets its first key, and optional ones are skipped when they hold nothing.
 */
#include "lumet/updater/history/events.h"

#include <span>

#include "base/diagnostics/logging.h"
#include "base/strings/string_util.h"

namespace updater {
namespace {

using base::Value;

// The names that the history uses for the values of each enumeration, indexed by value.
constexpr const char* kReasons[] = {"UNINSTALLED", "USER_NOT_AN_OWNER", "NO_APPS_REMAIN",
                                    "NEVER_HAD_APPS"};
// The order must follow the numeric values of the enumeration, because Text uses the value as an
// index. Leaving out an entry would shift all names after it.
constexpr const char* kPriorities[] = {"UNKNOWN", "BACKGROUND", "FOREGROUND"};
// "UNKOWN" is misspelled, but programs that analyze histories expect this text.
constexpr const char* kStates[] = {"UNKOWN",           "NOT_STARTED", "CHECKING_FOR_UPDATES",
                                   "UPDATE_AVAILABLE", "DOWNLOADING", "INSTALLING",
                                   "UPDATED",          "NO_UPDATE",   "UPDATE_ERROR",
                                   "DECOMPRESSING",    "PATCHING"};
constexpr const char* kResults[] = {"SUCCESS",
                                    "UPDATE_IN_PROGRESS",
                                    "UPDATE_CANCELED",
                                    "RETRY_LATER",
                                    "SERVICE_FAILED",
                                    "UPDATE_CHECK_FAILED",
                                    "APP_NOT_FOUND",
                                    "INVALID_ARGUMENT",
                                    "INACTIVE",
                                    "IPC_CONNECTION_FAILED",
                                    "INSTALL_FAILED",
                                    "PERMISSION_DENIED",
                                    "UNKNOWN",
                                    "SERVICE_STOPPED",
                                    "EULA_REQUIRED_OR_OEM_MODE",
                                    "FETCH_POLICIES_FAILED"};

// Falls back to "UNKNOWN" for a value that the table doesn't cover. For example,
// UninstallReason::kUserNotAnOwner is 1 and gives "USER_NOT_AN_OWNER", while 4 would give
// "UNKNOWN", because kReasons has four entries.
template <typename Enum>
const char* Text(std::span<const char* const> texts, Enum value) {
  // A negative value turns into a huge index here, so the one comparison below catches it too.
  const auto index = static_cast<size_t>(value);
  return index < texts.size() ? texts[index] : "UNKNOWN";
}

// Accepts both base::Time and base::TimeTicks. The number ends up as a JSON string, because
// readers that hold numbers as doubles are exact only up to 2^53 and would round
// 13400000000000001.
template <typename Moment>
Value TimeText(Moment time) {
  return base::Int64ToValue(time.ToInternalValue());
}

// Asks whether the optional holds a value, not what the value is, so false, 0 and "" are still
// written.
template <typename T>
void SetIfPresent(Value::Dict& record, const char* key, const std::optional<T>& value) {
  if (value) record.Set(key, *value);
}

// Overload resolution prefers this function to the template above, so times go through TimeText.
void SetIfPresent(Value::Dict& record, const char* key, const std::optional<base::Time>& value) {
  if (value) record.Set(key, TimeText(*value));
}

// Always returns false, so that AddDetails can log the problem and fail in a single statement.
bool Misses(const char* event, const char* member) {
  VLOG(1) << "Failed to build " << event << ", " << member << " is empty";
  return false;
}

}  // namespace

bool UpdaterProcessStartEvent::AddDetails(Value::Dict& record) const {
  SetIfPresent(record, "commandLine", command_line);
  SetIfPresent(record, "timestamp", timestamp);
  SetIfPresent(record, "updaterVersion", updater_version);
  // Writes the scope in capitals, such as "SYSTEM", like the other enumerated values in the
  // history.
  if (scope) record.Set("scope", base::ToUpperASCII(ToString(*scope)));
  SetIfPresent(record, "osPlatform", os_platform);
  SetIfPresent(record, "osVersion", os_version);
  SetIfPresent(record, "osArchitecture", os_architecture);
  SetIfPresent(record, "updaterArchitecture", updater_architecture);
  SetIfPresent(record, "parentPid", parent_pid);
  return true;
}

bool UpdaterProcessEndEvent::AddDetails(Value::Dict& record) const {
  SetIfPresent(record, "exitCode", exit_code);
  return true;
}

bool InstallStartEvent::AddDetails(Value::Dict& record) const {
  if (app_id.empty()) return Misses("InstallStartEvent", "app_id");
  record.Set("appId", app_id);
  return true;
}

bool InstallEndEvent::AddDetails(Value::Dict& record) const {
  SetIfPresent(record, "version", version);
  return true;
}

bool UninstallStartEvent::AddDetails(Value::Dict& record) const {
  if (app_id.empty()) return Misses("UninstallStartEvent", "app_id");
  if (version.empty()) return Misses("UninstallStartEvent", "version");
  // The reason is optional only so that "not set" can be told apart from its first value,
  // kUninstalled, which is 0.
  if (!reason) return Misses("UninstallStartEvent", "reason");
  record.Set("appId", app_id);
  record.Set("version", version);
  record.Set("reason", Text(kReasons, *reason));
  return true;
}

bool QualifyEndEvent::AddDetails(Value::Dict& record) const {
  record.Set("qualified", qualified);
  return true;
}

bool ActivateEndEvent::AddDetails(Value::Dict& record) const {
  record.Set("activated", activated);
  return true;
}

bool PersistedDataEvent::AddDetails(Value::Dict& record) const {
  record.Set("eulaRequired", eula_required);
  SetIfPresent(record, "lastChecked", last_checked);
  SetIfPresent(record, "lastStarted", last_started);
  Value::List apps;
  for (const RegisteredApp& app : registered_apps) {
    Value::Dict entry;
    entry.Set("appId", app.app_id);
    entry.Set("version", app.version);
    SetIfPresent(entry, "cohort", app.cohort);
    SetIfPresent(entry, "brandCode", app.brand_code);
    apps.Append(std::move(entry));
  }
  // Without registered applications the key is absent, rather than an empty list.
  if (!apps.empty()) record.Set("registeredApps", std::move(apps));
  return true;
}

bool PostRequestStartEvent::AddDetails(Value::Dict& record) const {
  if (request.empty()) return Misses("PostRequestStartEvent", "request");
  record.Set("request", request);
  return true;
}

bool PostRequestEndEvent::AddDetails(Value::Dict& record) const {
  SetIfPresent(record, "response", response);
  return true;
}

bool LoadPolicyEndEvent::AddDetails(Value::Dict& record) const {
  if (policy_set.empty()) return Misses("LoadPolicyEvent", "policy_set");
  // Clones the dictionary because this method is const and must leave the event as it was.
  record.Set("policySet", policy_set.Clone());
  return true;
}

bool UpdateStartEvent::AddDetails(Value::Dict& record) const {
  SetIfPresent(record, "appId", app_id);
  SetIfPresent(record, "connectionMetered", connection_metered);
  if (priority) record.Set("priority", Text(kPriorities, *priority));
  return true;
}

bool UpdateEndEvent::AddDetails(Value::Dict& record) const {
  SetIfPresent(record, "nextVersion", next_version);
  Value::List states;
  // Keeps the order in which the states were added. Each entry has a time of its own, separate
  // from the "deviceUptime" of the whole record.
  for (const auto& [time, state] : update_states) {
    states.Append(
        Value::Dict().Set("deviceUptime", TimeText(time)).Set("state", Text(kStates, state)));
  }
  if (!states.empty()) record.Set("updateStates", std::move(states));
  if (result) record.Set("result", Text(kResults, *result));
  return true;
}

}  // namespace updater
