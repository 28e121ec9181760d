/*
 * Builds a JSON record from an event and appends it as one line to a file that all updater
 * processes share. InitHistoryLogging opens the file; until that succeeds, records are dropped
 * with a log message. Write and WriteAsync both build the record on the calling thread with
 * MakeRecord and differ only in where History::Append runs. A lock guards the file within the
 * process, while append mode and single writes keep processes apart.
 */
#include "lumet/updater/history/history.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <utility>

#include "base/core/lock.h"
#include "base/diagnostics/check_error.h"
#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "base/strings/base64.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/system/random.h"
#include "base/task/thread_pool.h"
#include "base/values/json_writer.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

using base::Value;

constexpr int64_t kMaxSize = 1024 * 1024;

// Returns whether the last line of `file` is incomplete, because a process couldn't finish writing
// it.
bool EndsInsideLine(base::File& file) {
  // An empty file counts as complete: seeking to one byte before its end fails, so the result is
  // false.
  char last = '\n';
  return file.Seek(base::File::FROM_END, -1) >= 0 && file.ReadAtCurrentPos(&last, 1) == 1 &&
         last != '\n';
}

// The history file, which this process keeps open. Other processes append to the same file at the
// same time, so each record is written with a single system call.
class History {
 public:
  static History& Get() {
    // Never deleted, so tasks that still run while the process exits can use it.
    static History* const history = new History;
    return *history;
  }

  void Open(const base::FilePath& path, UpdaterScope scope) {
    const base::AutoLock lock(lock_);
    // Must come before the file is opened. Otherwise this process would hold the renamed file and
    // keep appending to the old history.
    if (!base::RotateFile(path, kMaxSize)) VPLOG(1) << "Failed to rotate event history log";
    // Append mode makes each write land at the current end of the file, wherever other processes
    // or EndsInsideLine have left things. Read access is there for EndsInsideLine.
    file_.Initialize(
        path, base::File::FLAG_OPEN_ALWAYS | base::File::FLAG_APPEND | base::File::FLAG_READ);
    if (!file_.IsValid()) return;
    // Lets all users of the machine read the history of the machine's updater.
    if (scope == UpdaterScope::kSystem && fchmod(file_.GetPlatformFile(), 0644) != 0)
      VPLOG(1) << "Failed to set permissions on " << path;
  }

  void Append(const Value::Dict& record) {
    // Held from the check of the last line to the write, so that no other thread of this process
    // can write in between.
    const base::AutoLock lock(lock_);
    if (!file_.IsValid()) {
      VLOG(1) << "Failed to write history event: logging not initialized";
      return;
    }
    // If this record were appended to an incomplete line, both records would be unreadable.
    std::string line = EndsInsideLine(file_) ? "\n" : "";
    const std::optional<std::string> json = base::WriteJson(record);
    if (!json) {
      VLOG(1) << "Failed to write history event: JSON serialization failed";
      return;
    }
    // The line break belongs to the same write as the record. After a cut line, the text is
    // "\n{...}\n", which leaves the fragment on a line of its own.
    base::StrAppend(&line, {*json, "\n"});
    if (WriteLine(line)) {
      VLOG(2) << "Emitted a " << *record.FindString("eventType") << " "
              << *record.FindString("bound") << " event to the history log";
    }
  }

 private:
  // Doesn't try to write the rest after a partial write, since another process may have appended
  // by then. The next Append finds the line unfinished and starts a new one.
  bool WriteLine(const std::string& line) {
    const int size = static_cast<int>(line.size());
    const int written = file_.WriteAtCurrentPos(line.data(), size);
    if (written < 0) {
      VPLOG(1) << "Failed to write history event";
    } else if (written < size) {
      VLOG(1) << "Failed to write history event: unable to write complete JSON message. Wrote "
              << written << " out of " << size << " bytes";
    }
    return written == size;
  }

  base::Lock lock_;
  base::File file_;
};

// Returns std::nullopt if a required member of the event isn't set.
std::optional<Value::Dict> MakeRecord(const HistoryEvent& event) {
  Value::Dict record;
  record.Set("eventType", event.type);
  record.Set("bound", event.bound);
  record.Set("eventId", event.event_id);
  // Taken when the caller reports the event, so it shows the true order even if WriteAsync's tasks
  // run in another one.
  record.Set("deviceUptime", base::Int64ToValue(base::TimeTicks::Now().ToInternalValue()));
  record.Set("pid", getpid());
  record.Set("processToken", GetProcessToken());
  Value::List errors;
  for (const UpdaterEventError& error : event.errors) errors.Append(error.ToValue());
  if (!errors.empty()) record.Set("errors", std::move(errors));
  if (event.AddDetails(record)) return record;
  // Reports the caller's mistake, but lets the process go on without this event.
  base::DumpWithoutCrashing();
  return std::nullopt;
}

}  // namespace

void InitHistoryLogging(UpdaterScope scope) {
  const std::optional<base::FilePath> directory = GetInstallDirectory(scope);
  if (directory) {
    History::Get().Open(directory->Append("updater_history.jsonl"), scope);
  } else {
    VLOG(1) << "Failed to get history event log file path. History event logging will be disabled.";
  }
}

std::string GenerateEventId() {
  // Atomic, so threads never get the same number at once. After 4294967295 it wraps to 0.
  static constinit std::atomic<uint32_t> next = 0;
  return base::NumberToString(next++);
}

const std::string& GetProcessToken() {
  // Initialized once, even if several threads come first. 16 bytes make 24 characters of base64,
  // padding included.
  static const std::string& token =
      *new std::string(base::Base64Encode(base::AsByteSpan(base::RandBytesAsString(16))));
  return token;
}

Value::Dict UpdaterEventError::ToValue() const {
  return Value::Dict().Set("category", category).Set("code", code).Set("extracode1", extra_code1);
}

void Write(const HistoryEvent& event) {
  if (const auto record = MakeRecord(event)) History::Get().Append(*record);
}

void WriteAsync(const HistoryEvent& event) {
  auto record = MakeRecord(event);
  // Returns before it touches the thread pool, so an incomplete event posts no task.
  if (!record) return;
  base::ThreadPool::PostTask(
      FROM_HERE, {base::MayBlock()},
      base::BindOnce([](Value::Dict record) { History::Get().Append(record); },
                     std::move(*record)));
}

}  // namespace updater
