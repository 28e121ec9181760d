#ifndef LUMET_UPDATER_HISTORY_EVENTS_H_
#define LUMET_UPDATER_HISTORY_EVENTS_H_

#include <stdint.h>

#include <optional>
#include <string>

#include "base/time/time.h"
#include "lumet/updater/history/history.h"

// The events of the history. A member that isn't set leaves no trace in the record.
namespace updater {

// A process starts.
struct UpdaterProcessStartEvent : HistoryEvent {
  std::optional<base::Value::Dict> Build(base::Value::Dict record) const override;

  std::optional<std::string> command_line;  // Without secrets: everybody may read the history.
  std::optional<base::Time> timestamp;
  std::optional<std::string> updater_version;
  std::optional<UpdaterScope> scope;
  std::optional<std::string> os_platform;
  std::optional<std::string> os_version;
  std::optional<std::string> os_architecture;
  std::optional<std::string> updater_architecture;
  std::optional<int32_t> parent_pid;
};

// The process ends.
struct UpdaterProcessEndEvent : HistoryEvent {
  std::optional<base::Value::Dict> Build(base::Value::Dict record) const override;

  std::optional<int32_t> exit_code;
};

}  // namespace updater

#endif  // LUMET_UPDATER_HISTORY_EVENTS_H_
