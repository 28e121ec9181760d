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

// A field trial is an experiment: it puts the process into a named group, which may have
// parameters. None of our programs makes a trial or their list. Everything here may be called on
// any thread.
namespace base {

using FieldTrialParams = std::map<std::string, std::string>;

class FieldTrial {
 public:
  struct Options {
    bool is_overridden = false;
    // So few take part that only some observers may know.
    bool is_low_anonymity = false;
  };

  struct State {
    const std::string* trial_name;
    const std::string* group_name;
    bool activated;
    bool is_overridden;
  };

  // Its only group is the default one, which is called "0" if it has no name.
  FieldTrial(std::string_view trial_name, std::string_view default_group_name, Options options);
  FieldTrial(const FieldTrial&) = delete;
  FieldTrial& operator=(const FieldTrial&) = delete;

  const std::string& trial_name() const { return trial_name_; }

  // The first time, the list announces the group, if the trial is registered there.
  void ActivateGroup();
  // Activates it too.
  const std::string& GetGroupName();

 private:
  friend class FieldTrialList;

  // Under the list's lock.
  State GetState() const {
    return {&trial_name_, &group_name_, is_reported_, options_.is_overridden};
  }

  const std::string trial_name_;
  const std::string group_name_;
  const Options options_;
  std::atomic<bool> is_registered_ = false;
  // Under the list's lock.
  bool is_reported_ = false;
  RecordRef record_ = 0;
};

// A trial as other processes find it in the list's allocator. A pickle follows: the names of trial
// and group, whether it is overridden, and then each parameter's key and value.
struct FieldTrialEntry {
  static constexpr uint32_t kTypeId = 0xABA17E16;

  // `usable_size` is the record's. False if it is malformed; what was read until then stays.
  bool GetParams(size_t usable_size, FieldTrialParams* params) const;

  std::atomic<uint32_t> activated;
  uint32_t padding;
  std::atomic<uint64_t> pickle_size;
};

// The trials of the process. There is at most one list at a time.
class FieldTrialList {
 public:
  // Is told on the thread that activates a trial.
  class Observer {
   public:
    virtual void OnFieldTrialGroupFinalized(const FieldTrial& trial,
                                            const std::string& group_name) = 0;

   protected:
    virtual ~Observer() = default;
  };

  // Trials that are activated are written to `allocator`, which may be null or only readable, and
  // otherwise must have room for them. It outlives the list, as do trials and observers.
  explicit FieldTrialList(PersistentMemoryAllocator* allocator = nullptr);
  FieldTrialList(const FieldTrialList&) = delete;
  FieldTrialList& operator=(const FieldTrialList&) = delete;
  ~FieldTrialList();

  void Register(FieldTrial* trial) { trial->is_registered_ = true; }
  void AddObserver(Observer* observer, bool includes_low_anonymity);

  // Lets other processes read the trial's parameters before it is activated.
  void AddToAllocator(FieldTrial* trial);

  // False without a list, and for a trial that has no sound record.
  static bool GetParamsFromSharedMemory(const FieldTrial& trial, FieldTrialParams* params);

 private:
  friend class FieldTrial;

  void Announce(FieldTrial& trial);
  // Under the lock: makes the trial's record, or marks the one it has.
  void WriteRecord(FieldTrial& trial);

  PersistentMemoryAllocator* const allocator_;
  Lock lock_;
  std::atomic<int32_t> announcements_in_progress_ = 0;
  std::vector<Observer*> observers_;
  std::vector<Observer*> observers_including_low_anonymity_;
};

// Knows the parameters of groups.
class FieldTrialParamAssociator {
 public:
  static FieldTrialParamAssociator* GetInstance();

  void AssociateFieldTrialParams(std::string_view trial_name, std::string_view group_name,
                                 FieldTrialParams params);

  // Those of the trial's group, which is activated; failing that, those in its record. False if
  // there are none or `trial` is null.
  bool GetFieldTrialParams(FieldTrial* trial, FieldTrialParams* params);
  bool GetFieldTrialParamsWithoutFallback(const std::string& trial_name,
                                          const std::string& group_name, FieldTrialParams* params);

 private:
  Lock lock_;
  std::map<std::pair<std::string, std::string>, FieldTrialParams> params_;
};

}  // namespace base

#endif  // BASE_METRICS_FIELD_TRIALS_FIELD_TRIAL_H_
