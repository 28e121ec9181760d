#ifndef BASE_METRICS_FIELD_TRIALS_FIELD_TRIAL_H_
#define BASE_METRICS_FIELD_TRIALS_FIELD_TRIAL_H_

#include <stdint.h>

#include <atomic>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/core/lock.h"
#include "base/metrics/storage/persistent_memory_allocator.h"

// A field trial is an experiment that puts the process into a named group. The group may have
// parameters. No program of this project creates a trial or a `FieldTrialList`. All functions are
// thread-safe.
namespace base {

using FieldTrialParams = std::map<std::string, std::string>;

class FieldTrial {
 public:
  struct Options {
    bool is_overridden = false;
    // Set if so few users take part in the trial that their group could identify them. Then only
    // observers that were added with `includes_low_anonymity` are told the group.
    bool is_low_anonymity = false;
  };

  struct State {
    const std::string* trial_name;
    const std::string* group_name;
    bool activated;
    bool is_overridden;
  };

  // Creates a trial with a single group. The group is called "0" if `default_group_name` is empty.
  FieldTrial(std::string_view trial_name, std::string_view default_group_name, Options options);
  FieldTrial(const FieldTrial&) = delete;
  FieldTrial& operator=(const FieldTrial&) = delete;

  const std::string& trial_name() const { return trial_name_; }

  // Tells the observers of the `FieldTrialList` that the process uses the group of this trial. Does
  // nothing if the observers have already been told, or if the trial isn't registered in the list.
  void ActivateGroup();
  // Activates the group and returns its name.
  const std::string& GetGroupName();

 private:
  friend class FieldTrialList;

  // The caller must hold the lock of the `FieldTrialList`.
  State GetState() const {
    return {&trial_name_, &group_name_, is_reported_, options_.is_overridden};
  }

  const std::string trial_name_;
  const std::string group_name_;
  const Options options_;
  std::atomic<bool> is_registered_ = false;
  // The lock of the `FieldTrialList` protects `is_reported_` and `record_`.
  bool is_reported_ = false;
  RecordRef record_ = 0;
};

// The record of a trial in persistent memory, where other processes can read it. A pickle follows
// this struct. The pickle contains the names of the trial and of the group, whether the trial is
// overridden, and then the key and the value of each parameter.
struct FieldTrialEntry {
  static constexpr uint32_t kTypeId = 0xABA17E16;

  // Reads the parameters from the pickle. `usable_size` is the size of the record. If the record is
  // malformed, returns false, and `params` contains only the parameters before the error.
  bool GetParams(size_t usable_size, FieldTrialParams* params) const;

  std::atomic<uint32_t> activated;
  uint32_t padding;
  std::atomic<uint64_t> pickle_size;
};

// The list of the process's trials. There is at most one list at a time.
class FieldTrialList {
 public:
  // Observers are notified on the thread that activates a trial.
  class Observer {
   public:
    virtual void OnFieldTrialGroupFinalized(const FieldTrial& trial,
                                            const std::string& group_name) = 0;

   protected:
    virtual ~Observer() = default;
  };

  // Writes a record to `allocator` for each trial that is activated. `allocator` may be null or
  // read-only; otherwise it must have room for all records. The allocator, the trials and the
  // observers must outlive the list.
  explicit FieldTrialList(PersistentMemoryAllocator* allocator = nullptr);
  FieldTrialList(const FieldTrialList&) = delete;
  FieldTrialList& operator=(const FieldTrialList&) = delete;
  ~FieldTrialList();

  void Register(FieldTrial* trial) { trial->is_registered_ = true; }
  void AddObserver(Observer* observer, bool includes_low_anonymity);

  // Writes the trial's record even though the trial isn't activated yet, so that other processes
  // can read its parameters.
  void AddToAllocator(FieldTrial* trial);

  // Returns false if there is no `FieldTrialList`, or if the trial has no valid record.
  static bool GetParamsFromSharedMemory(const FieldTrial& trial, FieldTrialParams* params);

 private:
  friend class FieldTrial;

  void Announce(FieldTrial& trial);
  // Writes the trial's record. If the record exists already, only updates its field `activated`.
  // The caller must hold `lock_`.
  void WriteRecord(FieldTrial& trial);

  PersistentMemoryAllocator* const allocator_;
  Lock lock_;
  std::atomic<int32_t> announcements_in_progress_ = 0;
  std::vector<Observer*> observers_;
  std::vector<Observer*> observers_including_low_anonymity_;
};

// Stores the parameters of the groups of field trials.
class FieldTrialParamAssociator {
 public:
  static FieldTrialParamAssociator* GetInstance();

  void AssociateFieldTrialParams(std::string_view trial_name, std::string_view group_name,
                                 FieldTrialParams params);

  // Activates the trial and returns the parameters of its group. If none are stored for the group,
  // reads them from the trial's record. Returns false if there are no parameters, or if `trial` is
  // null.
  bool GetFieldTrialParams(FieldTrial* trial, FieldTrialParams* params);
  bool GetFieldTrialParamsWithoutFallback(const std::string& trial_name,
                                          const std::string& group_name, FieldTrialParams* params);

 private:
  Lock lock_;
  std::map<std::pair<std::string, std::string>, FieldTrialParams> params_;
};

}  // namespace base

#endif  // BASE_METRICS_FIELD_TRIALS_FIELD_TRIAL_H_
