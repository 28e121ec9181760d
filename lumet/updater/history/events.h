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

// The events of the history. An event without what it requires isn't written. Everything else that
// isn't set leaves no trace in the record.
namespace updater {

// A process of the updater.
struct UpdaterProcessStartEvent : HistoryEvent {
  UpdaterProcessStartEvent() : HistoryEvent("UPDATER_PROCESS", "START") {}
  bool AddDetails(base::Value::Dict& record) const override;

  std::optional<std::string> command_line;  // Without secrets: others may read the history.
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

// The installation of an application.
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

// The end of an application's registration, or of the updater itself.
enum class UninstallReason { kUninstalled, kUserNotAnOwner, kNoAppsRemain, kNeverHadApps };

struct UninstallStartEvent : HistoryEvent {
  UninstallStartEvent() : HistoryEvent("UNINSTALL", "START") {}
  bool AddDetails(base::Value::Dict& record) const override;

  // All required.
  std::string app_id;
  std::string version;
  std::optional<UninstallReason> reason;
};

struct UninstallEndEvent : HistoryEvent {
  UninstallEndEvent() : HistoryEvent("UNINSTALL", "END") {}
};

// A new version of the updater tries whether it works on this machine.
struct QualifyStartEvent : HistoryEvent {
  QualifyStartEvent() : HistoryEvent("QUALIFY", "START") {}
};

struct QualifyEndEvent : HistoryEvent {
  QualifyEndEvent() : HistoryEvent("QUALIFY", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  bool qualified = false;
};

// A version of the updater takes over from another.
struct ActivateStartEvent : HistoryEvent {
  ActivateStartEvent() : HistoryEvent("ACTIVATE", "START") {}
};

struct ActivateEndEvent : HistoryEvent {
  ActivateEndEvent() : HistoryEvent("ACTIVATE", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  bool activated = false;
};

// What the updater remembers when it starts to use that.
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

// A request to a server.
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

// The policies are loaded.
struct LoadPolicyStartEvent : HistoryEvent {
  LoadPolicyStartEvent() : HistoryEvent("LOAD_POLICY", "START") {}
};

struct LoadPolicyEndEvent : HistoryEvent {
  LoadPolicyEndEvent() : HistoryEvent("LOAD_POLICY", "END") {}
  bool AddDetails(base::Value::Dict& record) const override;

  base::Value::Dict policy_set;  // Required.
};

// The update of one application, or of all if none is named.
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

  // The update has come to `state` now.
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
