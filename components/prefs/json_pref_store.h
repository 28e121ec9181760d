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

// How a read went. The numbers in between stand for errors that other systems have.
enum class PrefReadError : int32_t {
  kNone = 0,
  // There was no file; the first change makes one.
  kNoFile = 6,
  // The file was no JSON. It is now called "name.bad", in place of an earlier one in the second
  // case, and the store starts anew.
  kNotJson = 1,
  kNotJsonAgain = 7,
  // The file's values can't be had. It is left alone: nothing is ever written to it.
  kNotAnObject = 2,
  kUnreadable = 4,
};

// The values in such a file, as a store reads them, or nothing where it would have an error.
// Changes nothing. Blocks.
std::optional<base::Value::Dict> ReadPrefFile(const base::FilePath& path);

// What a change costs.
enum class PrefWrite {
  // The file is written soon.
  kSoon,
  // The change waits until something else is written.
  kLossy,
};

// Values by dotted path ("a.b" is the member "b" of the dictionary "a"), kept in memory and in a
// JSON file. The file survives crashes, power failures and full disks: it always holds one state
// that the store had. Changes are written at the latest ten seconds after they were made, when
// `CommitPendingWrite` asks for it, and when the last reference to the store goes. A write that
// failed counts as pending from then on.
//
// Belongs to one sequence; the file is read and written on another. Pointers to values stay valid
// while other values come and go.
class JsonPrefStore : public base::RefCounted<JsonPrefStore> {
 public:
  class Observer {
   public:
    virtual void OnPrefValueChanged(std::string_view key) {}
    // `succeeded` is false when the file's directory doesn't exist.
    virtual void OnInitializationCompleted(bool succeeded) {}

   protected:
    ~Observer() = default;
  };

  class ReadErrorDelegate {
   public:
    virtual ~ReadErrorDelegate() = default;
    virtual void OnError(PrefReadError error) = 0;
  };

  // A sequence of the thread pool that the process doesn't end without.
  static base::scoped_refptr<base::SequencedTaskRunner> CreateFileTaskRunner();

  // A `read_only` store keeps its changes in memory.
  explicit JsonPrefStore(
      base::FilePath path,
      base::scoped_refptr<base::SequencedTaskRunner> file_task_runner = CreateFileTaskRunner(),
      bool read_only = false);

  void AddObserver(Observer* observer) { observers_.AddObserver(observer); }
  void RemoveObserver(Observer* observer) { observers_.RemoveObserver(observer); }
  bool HasObservers() const { return !observers_.empty(); }

  // Takes the values from the file. The first form blocks.
  PrefReadError ReadPrefs();
  // The delegate hears of an error before the observers, unless the directory doesn't exist.
  void ReadPrefsAsync(std::unique_ptr<ReadErrorDelegate> error_delegate = nullptr);
  // Whether that was ever called, even with null.
  bool HasReadErrorDelegate() const { return error_delegate_.has_value(); }
  // Whether the file was read, or would have been if it existed.
  bool IsInitializationComplete() const { return initialized_; }
  PrefReadError read_error() const { return read_error_; }
  bool read_only() const { return read_only_; }

  const base::Value::Dict& values() const { return values_; }
  // Null when there is none.
  const base::Value* GetValue(std::string_view key) const { return values_.FindByDottedPath(key); }
  // Whoever changes the value calls `ReportValueChanged` afterwards.
  base::Value* GetMutableValue(std::string_view key) { return values_.FindByDottedPath(key); }
  void ReportValueChanged(std::string_view key, PrefWrite write = PrefWrite::kSoon);

  // Dictionaries on the way are made, in place of other values if need be. Setting an equal value
  // does nothing.
  void SetValue(std::string_view key, base::Value value, PrefWrite write = PrefWrite::kSoon);
  // The same without telling the observers.
  void SetValueSilently(std::string_view key, base::Value value,
                        PrefWrite write = PrefWrite::kSoon);
  // Also removes the dictionaries that become empty.
  void RemoveValue(std::string_view key, PrefWrite write = PrefWrite::kSoon);
  // The same without telling the observers. Schedules a write even if there was nothing to remove.
  void RemoveValuesByPrefixSilently(std::string_view prefix);
  // Puts these in place of all values without telling the observers.
  void ReplaceValuesSilently(base::Value::Dict values);

  // Has pending changes written now. Afterwards `reply` runs on the calling sequence and `done` on
  // that of the file, whether or not there was something to write or the write succeeded.
  void CommitPendingWrite(base::OnceClosure reply = nullptr, base::OnceClosure done = nullptr);
  // Whether the last write that has ended failed. The file then holds an earlier state.
  bool HasLastWriteFailed() const { return writer_.HasLastWriteFailed(); }
  // Schedules a write for lossy changes, if there are any.
  void SchedulePendingLossyWrites();

 private:
  friend class base::RefCounted<JsonPrefStore>;
  struct ReadResult;

  ~JsonPrefStore();

  static ReadResult ReadFile(const base::FilePath& path);
  void OnFileRead(ReadResult result);
  // Whether the value is a new one.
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
