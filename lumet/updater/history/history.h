#ifndef LUMET_UPDATER_HISTORY_HISTORY_H_
#define LUMET_UPDATER_HISTORY_HISTORY_H_

#include <stdint.h>

#include <string>
#include <vector>

#include "base/values/values.h"
#include "lumet/updater/util/scope.h"

// The event history records what the processes of the updater did on this machine, so that people
// can investigate problems. The updater itself never reads it.
//
// The history is the file "updater_history.jsonl" in the scope's install directory. Each line is a
// JSON object that describes one event. Readers should skip lines that are empty or incomplete: a
// process can be killed, or find the disk full, while it writes a line. See events.h for the types
// of events.
//
//   InstallStartEvent start;
//   start.app_id = app_id;
//   WriteAsync(start);
//   ...
//   InstallEndEvent end;
//   end.event_id = start.event_id;  // Shows which start and end belong together.
//   WriteAsync(end);
//
// All functions are thread-safe. They log their failures, but don't report them to the caller.
namespace updater {

// Opens the history of `scope` for this process. Events that are written before the first call are
// lost. If the file is larger than 1 MiB, it is first renamed to "updater_history.jsonl.old", and a
// new file is created. May block.
void InitHistoryLogging(UpdaterScope scope);

// Returns "0", "1", "2" and so on. The IDs are unique only within this process.
std::string GenerateEventId();

// Returns 16 random bytes in base64, which identify this process in all of its records.
const std::string& GetProcessToken();

struct UpdaterEventError {
  bool operator==(const UpdaterEventError&) const = default;

  base::Value::Dict ToValue() const;

  int32_t category = 0;  // Each type of event has categories of its own.
  int32_t code = 0;
  int32_t extra_code1 = 0;
};

// The base class of all events. Events are copyable values.
struct HistoryEvent {
  virtual ~HistoryEvent() = default;

  // Adds the members of the derived class to `record`. If a required member isn't set, logs that
  // and returns false.
  virtual bool AddDetails(base::Value::Dict& record) const { return true; }

  const char* type;   // Such as "INSTALL".
  const char* bound;  // "START", "END" or "INSTANT".
  // An END event must be given the ID of its START event.
  std::string event_id = GenerateEventId();
  std::vector<UpdaterEventError> errors;

 protected:
  HistoryEvent(const char* type, const char* bound) : type(type), bound(bound) {}
};

// Writes the event to the history before it returns. May block.
void Write(const HistoryEvent& event);

// Copies the event and writes it on the thread pool, which must exist. The order of events in the
// file can differ from the order of the calls. Events that aren't written yet when the thread pool
// shuts down are lost.
void WriteAsync(const HistoryEvent& event);

}  // namespace updater

#endif  // LUMET_UPDATER_HISTORY_HISTORY_H_
