#ifndef LUMET_UPDATER_HISTORY_EVENTS_H_
#define LUMET_UPDATER_HISTORY_EVENTS_H_

#include <stdint.h>

#include <optional>
#include <string>
#include <vector>

#include "base/time/time.h"
#include "base/values/values.h"
#include "lumet/updater/history/history.h"
#include "lumet/updater/service/records.h"

// The types of events that the history can contain. Members marked "required" must be set,
// otherwise the event isn't written. Other members that aren't set are left out of the record.
namespace updater {

// A process of the updater started or ended.
struct UpdaterProcessStartEvent : HistoryEvent {
  UpdaterProcessStartEvent() : HistoryEvent("UPDATER_PROCESS", "START") {}
  bool AddDetails(base::Value::Dict& record) const override;

  // Must not contain secrets: other users can read the history.
  std::optional<std::string> command_line;
  std::optional<base::Time> timestamp;
  std::optional<std::string> updater_version;
  std::optional<UpdaterScope> scope;
  std::optional<std::string> os_platform;
  std::optional<std::string> os_version;
  std::optional<std::string> os_architecture;
  std::optional<std::string> updater_architecture;
  std::optional<int32_t> parent_pid;
};

struct UpdaterProcessEndEvent : HistoryEvent {
  UpdaterProcessEndEvent() : HistoryEvent("UPDATER_PROCESS", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  std::optional<int32_t> exit_code;
};

// The installation of an application started or ended.
struct InstallStartEvent : HistoryEvent {
  InstallStartEvent() : HistoryEvent("INSTALL", "START") {}
  bool AddDetails(base::Value::Dict& record) const override;

  std::string app_id;  // Required.
};

struct InstallEndEvent : HistoryEvent {
  InstallEndEvent() : HistoryEvent("INSTALL", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  std::optional<std::string> version;
};

// Why the updater removed an application's registration, or uninstalled itself.
enum class UninstallReason { kUninstalled, kUserNotAnOwner, kNoAppsRemain, kNeverHadApps };

struct UninstallStartEvent : HistoryEvent {
  UninstallStartEvent() : HistoryEvent("UNINSTALL", "START") {}
  bool AddDetails(base::Value::Dict& record) const override;

  // All three members are required.
  std::string app_id;
  std::string version;
  std::optional<UninstallReason> reason;
};

struct UninstallEndEvent : HistoryEvent {
  UninstallEndEvent() : HistoryEvent("UNINSTALL", "END") {}
};

// The self-test with which a new version of the updater finds out whether it works on this machine.
struct QualifyStartEvent : HistoryEvent {
  QualifyStartEvent() : HistoryEvent("QUALIFY", "START") {}
};

struct QualifyEndEvent : HistoryEvent {
  QualifyEndEvent() : HistoryEvent("QUALIFY", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  bool qualified = false;
};

// The attempt to make a new version of the updater the active version.
struct ActivateStartEvent : HistoryEvent {
  ActivateStartEvent() : HistoryEvent("ACTIVATE", "START") {}
};

struct ActivateEndEvent : HistoryEvent {
  ActivateEndEvent() : HistoryEvent("ACTIVATE", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  bool activated = false;
};

// The registered applications and some other stored data, as a process found them in the prefs.
struct PersistedDataEvent : HistoryEvent {
  struct RegisteredApp {
    std::string app_id;
    std::string version;
    std::optional<std::string> cohort;
    std::optional<std::string> brand_code;
  };

  PersistedDataEvent() : HistoryEvent("PERSISTED_DATA", "INSTANT") {}
  bool AddDetails(base::Value::Dict& record) const override;

  bool eula_required = false;
  std::optional<base::Time> last_checked;
  std::optional<base::Time> last_started;
  std::vector<RegisteredApp> registered_apps;
};

// A POST request to a server.
struct PostRequestStartEvent : HistoryEvent {
  PostRequestStartEvent() : HistoryEvent("POST_REQUEST", "START") {}
  bool AddDetails(base::Value::Dict& record) const override;

  std::string request;  // Required.
};

struct PostRequestEndEvent : HistoryEvent {
  PostRequestEndEvent() : HistoryEvent("POST_REQUEST", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  std::optional<std::string> response;
};

// The updater loaded its policies.
struct LoadPolicyStartEvent : HistoryEvent {
  LoadPolicyStartEvent() : HistoryEvent("LOAD_POLICY", "START") {}
};

struct LoadPolicyEndEvent : HistoryEvent {
  LoadPolicyEndEvent() : HistoryEvent("LOAD_POLICY", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  base::Value::Dict policy_set;  // Required.
};

// An update of the application `app_id`.
struct UpdateStartEvent : HistoryEvent {
  UpdateStartEvent() : HistoryEvent("UPDATE", "START") {}
  bool AddDetails(base::Value::Dict& record) const override;

  std::optional<std::string> app_id;
  std::optional<bool> connection_metered;
  std::optional<UpdateService_Priority> priority;
};

struct UpdateEndEvent : HistoryEvent {
  UpdateEndEvent() : HistoryEvent("UPDATE", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  // Records that the update has reached `state` now.
  void AddUpdateState(UpdateState_State state) {
    update_states.push_back({base::TimeTicks::Now(), state});
  }

  struct UpdateStateRecord {
    base::TimeTicks time;
    UpdateState_State state;
  };

  std::optional<std::string> next_version;
  std::vector<UpdateStateRecord> update_states;
  std::optional<UpdateService_Result> result;
};

}  // namespace updater

#endif  // LUMET_UPDATER_HISTORY_EVENTS_H_
