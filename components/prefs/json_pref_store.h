#ifndef COMPONENTS_PREFS_JSON_PREF_STORE_H_
#define COMPONENTS_PREFS_JSON_PREF_STORE_H_

#include <stdint.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/important_file_writer/important_file_writer.h"
#include "base/memory/ref_counted.h"
#include "base/memory/weak_ptr.h"
#include "base/observer_list/observer_list.h"
#include "base/task/sequenced_task_runner.h"
#include "base/values/values.h"

namespace prefs {

// The result of reading the file. The missing numbers are errors that occur only on other operating
// systems.
enum class PrefReadError : int32_t {
  kNone = 0,
  // The file doesn't exist. The store is empty, and its first change creates the file.
  kNoFile = 6,
  // The file isn't valid JSON. The store is empty, and the file was renamed: "prefs.json" becomes
  // "prefs.bad".
  kNotJson = 1,
  // The file isn't valid JSON and was renamed, as with `kNotJson`. It replaced an older
  // "prefs.bad".
  kNotJsonAgain = 7,
  // The file is valid JSON, but not an object. The store is empty and never writes to the file.
  kNotAnObject = 2,
  // The file can't be read. The store is empty and never writes to the file.
  kUnreadable = 4,
};

// Returns the values in the file of a `JsonPrefStore`, or std::nullopt if
// `JsonPrefStore::ReadPrefs` would return an error. Changes nothing on the disk. Blocks.
std::optional<base::Value::Dict> ReadPrefFile(const base::FilePath& path);

// Renames "prefs.json" to "prefs.bad", because a `JsonPrefStore` can't use it. "prefs.json" may
// also be a directory. Deletes an older "prefs.bad", even if that is a directory, and returns
// whether there was one. Logs `reason`, for example "holds no object". Blocks.
bool SetPrefFileAside(const base::FilePath& path, std::string_view reason);

// Tells when a change is written to the file.
enum class PrefWrite {
  // The change is written within ten seconds.
  kSoon,
  // The change is written together with the next `kSoon` change. A crash before that loses it.
  kLossy,
};

// Keeps values in memory and in a JSON file. A value is found by its dotted path: "a.b" is the
// member "b" of the dictionary "a".
//
// The file survives crashes, power failures and full disks: it always holds a complete earlier or
// current state of the store. Unless a change is `kLossy`, it is written within ten seconds, and
// sooner if `CommitPendingWrite` is called or the store is destroyed. If a write fails, its changes
// are written together with the next ones.
//
// Must be used on a single sequence. The file is read and written on another one. Pointers to
// values stay valid while other values are added and removed.
class JsonPrefStore : public base::RefCounted<JsonPrefStore> {
 public:
  class Observer {
   public:
    virtual void OnPrefValueChanged(std::string_view key) {}
    // `succeeded` is false if the directory of the file doesn't exist.
    virtual void OnInitializationCompleted(bool succeeded) {}

   protected:
    ~Observer() = default;
  };

  class ReadErrorDelegate {
   public:
    virtual ~ReadErrorDelegate() = default;
    virtual void OnError(PrefReadError error) = 0;
  };

  // Creates a sequence in the thread pool whose tasks also run during shutdown: the process doesn't
  // end before they have finished.
  static base::scoped_refptr<base::SequencedTaskRunner> CreateFileTaskRunner();

  // With `read_only`, changes stay in memory and are never written to the file.
  explicit JsonPrefStore(
      base::FilePath path,
      base::scoped_refptr<base::SequencedTaskRunner> file_task_runner = CreateFileTaskRunner(),
      bool read_only = false);

  void AddObserver(Observer* observer) { observers_.AddObserver(observer); }
  void RemoveObserver(Observer* observer) { observers_.RemoveObserver(observer); }
  bool HasObservers() const { return !observers_.empty(); }

  // Replaces all values with those in the file. Blocks.
  PrefReadError ReadPrefs();
  // Does the same as `ReadPrefs` without blocking. If reading fails, calls `error_delegate` and
  // then the observers. If the directory of the file doesn't exist, calls only the observers.
  void ReadPrefsAsync(std::unique_ptr<ReadErrorDelegate> error_delegate = nullptr);
  // Returns whether `ReadPrefsAsync` was ever called, even with a null delegate.
  bool HasReadErrorDelegate() const { return error_delegate_.has_value(); }
  // Returns whether reading has finished and the directory of the file exists. The file itself may
  // be missing or invalid; see `read_error`.
  bool IsInitializationComplete() const { return initialized_; }
  PrefReadError read_error() const { return read_error_; }
  bool read_only() const { return read_only_; }

  const base::Value::Dict& values() const { return values_; }
  // Returns null if there is no value at `key`.
  const base::Value* GetValue(std::string_view key) const { return values_.FindByDottedPath(key); }
  // Returns null if there is no value at `key`. After changing the value, the caller must call
  // `ReportValueChanged`.
  base::Value* GetMutableValue(std::string_view key) { return values_.FindByDottedPath(key); }
  void ReportValueChanged(std::string_view key, PrefWrite write = PrefWrite::kSoon);

  // Sets the value at `key`, and creates missing dictionaries in its path. For example, "a.b" needs
  // a dictionary "a". If "a" is something else, a new dictionary replaces it. Does nothing if the
  // value at `key` is equal to `value` already.
  void SetValue(std::string_view key, base::Value value, PrefWrite write = PrefWrite::kSoon);
  // Does the same as `SetValue` without notifying the observers.
  void SetValueSilently(std::string_view key, base::Value value,
                        PrefWrite write = PrefWrite::kSoon);
  // Removes the value, and dictionaries in its path that become empty.
  void RemoveValue(std::string_view key, PrefWrite write = PrefWrite::kSoon);
  // Removes the value at `prefix`. If it is a dictionary, this removes all values whose key begins
  // with `prefix` and a dot. Doesn't notify the observers. Schedules a write even if there was
  // nothing to remove.
  void RemoveValuesByPrefixSilently(std::string_view prefix);
  // Replaces all values of the store without notifying the observers.
  void ReplaceValuesSilently(base::Value::Dict values);

  // Starts writing all pending changes, including lossy ones. When the write has ended, `done` runs
  // on the file's sequence and then `reply` on the calling sequence. Both also run if there was
  // nothing to write or the write has failed.
  void CommitPendingWrite(base::OnceClosure reply = nullptr, base::OnceClosure done = nullptr);
  // Returns whether the last finished write failed. The file then holds an earlier state of the
  // store.
  bool HasLastWriteFailed() const { return writer_.HasLastWriteFailed(); }
  // Schedules a write if there are lossy changes.
  void SchedulePendingLossyWrites();

 private:
  friend class base::RefCounted<JsonPrefStore>;
  struct ReadResult;

  ~JsonPrefStore();

  static ReadResult ReadFile(const base::FilePath& path);
  void OnFileRead(ReadResult result);
  // Sets the value without notifying the observers. Returns false if the old value is equal to the
  // new one.
  bool StoreValue(std::string_view key, base::Value value);
  void ScheduleWrite(PrefWrite write);
  base::ImportantFileWriter::DataProducer TakeSnapshot();
  std::optional<std::string> SerializeData();

  const base::FilePath path_;
  const base::scoped_refptr<base::SequencedTaskRunner> file_task_runner_;
  bool read_only_;
  bool initialized_ = false;
  PrefReadError read_error_ = PrefReadError::kNone;
  std::optional<std::unique_ptr<ReadErrorDelegate>> error_delegate_;
  base::Value::Dict values_;
  bool has_lossy_changes_ = false;
  base::ImportantFileWriter writer_;
  base::ObserverList<Observer> observers_;
  base::WeakPtrFactory<JsonPrefStore> weak_factory_{this};
};

}  // namespace prefs

#endif  // COMPONENTS_PREFS_JSON_PREF_STORE_H_
