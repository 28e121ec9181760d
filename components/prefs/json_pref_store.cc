/*
 * Loads a JSON file into a dictionary in memory and writes the dictionary back after changes. Both
 * ways of reading end in `OnFileRead`, which replaces the values, may turn the store read-only and
 * then notifies. A change first updates `values_` and then calls `ScheduleWrite`, which either
 * asks the writer for a write or only marks the change as lossy. The writer fetches the values
 * when the write begins, so one write carries all changes made up to then.
 */
#include "components/prefs/json_pref_store.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/functional/bind.h"
#include "base/functional/callback_helpers.h"
#include "base/task/thread_pool.h"
#include "base/values/json_deserializer.h"
#include "base/values/json_reader.h"
#include "base/values/json_writer.h"

namespace prefs {
namespace {

// Returns the suffix for the names of this file's metrics. Only the four files below have metrics
// of their own. All other files have an empty suffix.
std::string HistogramSuffix(const base::FilePath& path) {
  constexpr std::string_view kKnown[] = {"Secure_Preferences", "Preferences", "Local_State",
                                         "AccountPreferences"};
  std::string name = path.BaseName().value();
  // "Local State" becomes "Local_State" and is found in the list, while "prefs.json" isn't and
  // gives an empty suffix.
  std::ranges::replace(name, ' ', '_');
  return std::ranges::count(kKnown, name) ? name : std::string();
}

PrefReadError ReadValues(const base::FilePath& path, base::Value::Dict& values,
                         std::string& reason) {
  int error = 0;
  base::JSONFileValueDeserializer file(path, base::kJsonParseExtensions);
  const std::unique_ptr<base::Value> value = file.Deserialize(&error, &reason);
  // These two codes are tested before `value`, because a missing or unreadable file gives no value
  // either. As `kNotJson`, it would be renamed by `ReadFile`.
  if (error == base::kJsonErrorNoSuchFile) return PrefReadError::kNoFile;
  if (error == base::kJsonErrorCannotReadFile) return PrefReadError::kUnreadable;
  if (!value) return PrefReadError::kNotJson;
  if (!value->GetIfDict()) return PrefReadError::kNotAnObject;
  values = value->TakeDict();
  return PrefReadError::kNone;
}

std::optional<std::string> Serialize(const base::FilePath& path, const base::Value::Dict& values) {
  std::optional<std::string> json = base::WriteJson(values);
  LOG_IF(ERROR, !json) << "Cannot write " << path << ": its values can't be expressed in JSON";
  return json;
}

}  // namespace

std::optional<base::Value::Dict> ReadPrefFile(const base::FilePath& path) {
  base::Value::Dict values;
  std::string reason;
  if (ReadValues(path, values, reason) != PrefReadError::kNone) return std::nullopt;
  return values;
}

bool SetPrefFileAside(const base::FilePath& path, std::string_view reason) {
  const base::FilePath backup = path.ReplaceExtension("bad");
  const bool is_replaced = base::PathExists(backup);
  LOG(ERROR) << "Renaming " << path << " to " << backup << ", since it " << reason;
  // An older "prefs.bad" may be a directory, and `Move` can't replace a directory by a file.
  const bool is_moved = base::DeletePathRecursively(backup) && base::Move(path, backup);
  PLOG_IF(ERROR, !is_moved) << "Cannot move " << path;
  return is_replaced;
}

struct JsonPrefStore::ReadResult {
  base::Value::Dict values;
  PrefReadError error;
  bool directory_exists;
};

base::scoped_refptr<base::SequencedTaskRunner> JsonPrefStore::CreateFileTaskRunner() {
  return base::ThreadPool::CreateSequencedTaskRunner({base::MayBlock(),
                                                      base::TaskPriority::kUserVisible,
                                                      base::TaskShutdownBehavior::kBlockShutdown});
}

JsonPrefStore::JsonPrefStore(base::FilePath path,
                             base::scoped_refptr<base::SequencedTaskRunner> file_task_runner,
                             bool read_only)
    : path_(std::move(path)),
      file_task_runner_(std::move(file_task_runner)),
      read_only_(read_only),
      writer_(path_, file_task_runner_,
              base::BindRepeating(&JsonPrefStore::TakeSnapshot, base::Unretained(this)),
              base::ImportantFileWriter::kCommitInterval, HistogramSuffix(path_)) {}

// The commit also writes lossy changes. It has to happen here, while the members still exist,
// because the writer calls back into the store for its data.
JsonPrefStore::~JsonPrefStore() {
  DUMP_WILL_BE_CHECK(observers_.empty());
  CommitPendingWrite();
}

JsonPrefStore::ReadResult JsonPrefStore::ReadFile(const base::FilePath& path) {
  ReadResult result;
  std::string reason;
  result.error = ReadValues(path, result.values, reason);
  // Only a file that isn't JSON is renamed. An array such as "[]" stays in place, and `OnFileRead`
  // then forbids writing.
  if (result.error == PrefReadError::kNotJson &&
      SetPrefFileAside(path, "isn't valid JSON: " + reason))
    result.error = PrefReadError::kNotJsonAgain;
  result.directory_exists = base::DirectoryExists(path.DirName());
  return result;
}

PrefReadError JsonPrefStore::ReadPrefs() {
  OnFileRead(ReadFile(path_));
  return read_error_;
}

void JsonPrefStore::ReadPrefsAsync(std::unique_ptr<ReadErrorDelegate> error_delegate) {
  // Even a null delegate gives the optional a value, which is what `HasReadErrorDelegate` reports.
  // Therefore `OnFileRead` tests both the optional and the pointer.
  error_delegate_ = std::move(error_delegate);
  initialized_ = false;
  // The read uses the path alone and not the store. If the store is destroyed meanwhile, the weak
  // pointer drops the reply.
  const bool posted = file_task_runner_->PostTaskAndReplyWithResult(
      FROM_HERE, base::BindOnce(&JsonPrefStore::ReadFile, path_),
      base::BindOnce(&JsonPrefStore::OnFileRead, weak_factory_.GetWeakPtr()));
  // A refused task has no reply, so the file is read here, and the notifications come before this
  // function returns.
  if (!posted) ReadPrefs();
}

void JsonPrefStore::OnFileRead(ReadResult result) {
  values_ = std::move(result.values);
  read_error_ = result.error;
  // These files were left in place, so a write would destroy them. No later read clears the flag,
  // not even a successful one.
  if (read_error_ == PrefReadError::kNotAnObject || read_error_ == PrefReadError::kUnreadable)
    read_only_ = true;
  initialized_ = result.directory_exists;
  if (initialized_ && read_error_ != PrefReadError::kNone && error_delegate_ && *error_delegate_)
    (*error_delegate_)->OnError(read_error_);
  observers_.Notify(&Observer::OnInitializationCompleted, initialized_);
}

// Schedules first, so that an observer that calls `CommitPendingWrite` commits this change, too.
void JsonPrefStore::ReportValueChanged(std::string_view key, PrefWrite write) {
  ScheduleWrite(write);
  observers_.Notify(&Observer::OnPrefValueChanged, key);
}

void JsonPrefStore::SetValue(std::string_view key, base::Value value, PrefWrite write) {
  if (StoreValue(key, std::move(value))) ReportValueChanged(key, write);
}

void JsonPrefStore::SetValueSilently(std::string_view key, base::Value value, PrefWrite write) {
  if (StoreValue(key, std::move(value))) ScheduleWrite(write);
}

void JsonPrefStore::RemoveValue(std::string_view key, PrefWrite write) {
  if (values_.RemoveByDottedPath(key)) ReportValueChanged(key, write);
}

void JsonPrefStore::RemoveValuesByPrefixSilently(std::string_view prefix) {
  values_.RemoveByDottedPath(prefix);
  ScheduleWrite(PrefWrite::kSoon);
}

void JsonPrefStore::ReplaceValuesSilently(base::Value::Dict values) {
  values_ = std::move(values);
  ScheduleWrite(PrefWrite::kSoon);
}

bool JsonPrefStore::StoreValue(std::string_view key, base::Value value) {
  const base::Value* old_value = GetValue(key);
  if (old_value && *old_value == value) return false;
  // `GetValue` ignores a dot at the end of the key, so this function has to ignore it, too.
  if (key.ends_with('.')) key.remove_suffix(1);
  base::Value::Dict* dict = &values_;
  // For "a.b.c", the loop goes into "a" and then "b", and "c" remains as the key for `Set`. A key
  // without a dot skips the loop.
  for (size_t dot; (dot = key.find('.')) != key.npos; key.remove_prefix(dot + 1))
    dict = &dict->EnsureDict(key.substr(0, dot));
  dict->Set(key, std::move(value));
  return true;
}

void JsonPrefStore::ScheduleWrite(PrefWrite write) {
  if (write == PrefWrite::kLossy) {
    // The change is in `values_` already, so the next write of whatever cause includes it.
    has_lossy_changes_ = true;
  } else {
    writer_.ScheduleWrite();
  }
}

void JsonPrefStore::SchedulePendingLossyWrites() {
  if (has_lossy_changes_)
    writer_.ScheduleWrite(
        base::BindRepeating(&JsonPrefStore::SerializeData, base::Unretained(this)));
}

void JsonPrefStore::CommitPendingWrite(base::OnceClosure reply, base::OnceClosure done) {
  // Lossy changes alone leave the writer without a pending write, so the flag has to be checked as
  // well.
  if (has_lossy_changes_ || writer_.HasPendingWrite()) writer_.WriteNow();
  // Once the thread pool has shut down, the task runner refuses tasks. It never runs or destroys
  // them, so a refused callback would be lost. Therefore only a copy of each callback is posted. If
  // the copy is refused, the callback runs on this sequence instead.
  if (done) {
    // The closure runs `done` at its first call, and copies of it share `done`. The original
    // therefore still works after a refused copy.
    const base::RepeatingClosure task = base::BarrierClosure(1, std::move(done));
    if (!file_task_runner_->PostTask(FROM_HERE, task)) task.Run();
  }
  if (reply) {
    const base::RepeatingClosure task = base::BarrierClosure(1, std::move(reply));
    // The empty task queues behind the write and `done`, so `reply` comes last.
    if (!file_task_runner_->PostTaskAndReply(FROM_HERE, base::DoNothing(), task)) task.Run();
  }
}

// Each write begins with a call of `TakeSnapshot` or `SerializeData`. Only these functions check
// `read_only_`, because the write may have been scheduled before `ReadPrefs` found a file that must
// not be overwritten.
base::ImportantFileWriter::DataProducer JsonPrefStore::TakeSnapshot() {
  if (read_only_) return nullptr;
  has_lossy_changes_ = false;
  return base::BindOnce(&Serialize, path_, values_.Clone());
}

// Unlike `TakeSnapshot`, which clones the values and leaves the serialization to the returned
// callback, this serializes at once and needs no copy.
std::optional<std::string> JsonPrefStore::SerializeData() {
  if (read_only_) return std::nullopt;
  has_lossy_changes_ = false;
  return Serialize(path_, values_);
}

}  // namespace prefs
