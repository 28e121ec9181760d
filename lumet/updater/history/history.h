#ifndef LUMET_UPDATER_HISTORY_HISTORY_H_
#define LUMET_UPDATER_HISTORY_HISTORY_H_

#include <stdint.h>

#include <string>
#include <vector>

#include "base/values/values.h"
#include "lumet/updater/util/scope.h"

// The event history: what every process of the updater did on this machine, for people who look
// into a problem. Nothing in the system reads it back.
//
// It is the file "updater_history.jsonl" in the scope's install directory, with one JSON object per
// line: a broken one only where a process couldn't finish writing, and maybe empty ones. What each
// event says is in lumet/updater/history/events.h.
//
//   InstallStartEvent start;
//   start.app_id = app_id;
//   WriteAsync(start);
//   ...
//   InstallEndEvent end;
//   end.event_id = start.event_id;  // The two belong together.
//   WriteAsync(end);
//
// Everything here may be called on any thread. Failures are logged, and nobody else hears of them.
namespace updater {

// Opens the history of the scope for this process, after moving it to "updater_history.jsonl.old"
// if it has become larger than 1 MiB. Events written before are dropped. May block.
void InitHistoryLogging(UpdaterScope scope);

// "0", "1", "2" and so on: unique in this process.
std::string GenerateEventId();

// 16 random bytes in base64, the same in all records of this process.
const std::string& GetProcessToken();

struct UpdaterEventError {
  bool operator==(const UpdaterEventError&) const = default;

  base::Value::Dict ToValue() const;

  int32_t category = 0;  // The numbering is the writer's own.
  int32_t code = 0;
  int32_t extra_code1 = 0;
};

// What all events have in common. They are plain values.
struct HistoryEvent {
  virtual ~HistoryEvent() = default;

  // Adds to `record` what only this kind of event says. False, with a log record, when something
  // required is missing.
  virtual bool AddDetails(base::Value::Dict& record) const { return true; }

  const char* type;   // "INSTALL", for example.
  const char* bound;  // "START", "END" or "INSTANT".
  // The event that ends something takes over the id of the one that started it.
  std::string event_id = GenerateEventId();
  std::vector<UpdaterEventError> errors;

 protected:
  HistoryEvent(const char* type, const char* bound) : type(type), bound(bound) {}
};

// Writes the event before returning. May block.
void Write(const HistoryEvent& event);

// Takes down the event as it is now, and writes it on the thread pool, which must exist. Events can
// change places on the way, and those not yet written when the pool shuts down are lost.
void WriteAsync(const HistoryEvent& event);

}  // namespace updater

#endif  // LUMET_UPDATER_HISTORY_HISTORY_H_
