/*
 * Announces a trial's group to observers once, and keeps a record of the trial in persistent
 * memory from which its parameters can be read back. `ActivateGroup` leads to `Announce`, which
 * marks the trial, writes its record and copies the observers under the list's lock, then calls
 * them without it. `g_list` connects trials to the current list. Parameters must be associated
 * before a trial's record is first written, since later writes only update `activated`.
 */
#include "base/metrics/field_trials/field_trial.h"

#include <string.h>

#include "base/core/check.h"
#include "base/feature_list.h"
#include "base/metrics/storage/pickle.h"

namespace base {
namespace {

constinit std::atomic<FieldTrialList*> g_list = nullptr;

// Runs while the list's lock is held and takes the associator's lock inside it, so code that holds
// the associator's lock must not take the list's lock. Without stored parameters, the pickle ends
// after the flag, which `GetParams` accepts.
Pickle PickleOf(const FieldTrial::State& state) {
  Pickle pickle;
  pickle.WriteData(*state.trial_name);
  pickle.WriteData(*state.group_name);
  pickle.WriteBool(state.is_overridden);
  FieldTrialParams params;
  FieldTrialParamAssociator::GetInstance()->GetFieldTrialParamsWithoutFallback(
      *state.trial_name, *state.group_name, &params);
  for (const auto& [key, value] : params) {
    pickle.WriteData(key);
    pickle.WriteData(value);
  }
  return pickle;
}

}  // namespace

FieldTrial::FieldTrial(std::string_view trial_name, std::string_view default_group_name,
                       Options options)
    : trial_name_(trial_name),
      group_name_(default_group_name.empty() ? "0" : default_group_name),
      options_(options) {}

void FieldTrial::ActivateGroup() {
  FieldTrialList* const list = g_list;
  if (list && is_registered_) list->Announce(*this);
}

const std::string& FieldTrial::GetGroupName() {
  ActivateGroup();
  return group_name_;
}

bool FieldTrialEntry::GetParams(size_t usable_size, FieldTrialParams* params) const {
  static_assert(sizeof(FieldTrialEntry) == 16);
  // Reads the size once, so that the checked value is also the one used, even if another process
  // changes the field.
  const uint64_t size = pickle_size;
  // Adding 16 to `size` instead could overflow: UINT64_MAX - 7 would become 8 and pass.
  // `usable_size` must be at least 16, or the subtraction wraps around.
  if (size > usable_size - sizeof(FieldTrialEntry)) return false;
  PickleIterator pickle({reinterpret_cast<const uint8_t*>(this + 1), size});
  std::string_view trial_name, group_name;
  bool is_overridden;
  if (!pickle.ReadData(&trial_name) || !pickle.ReadData(&group_name) ||
      !pickle.ReadBool(&is_overridden)) {
    return false;
  }
  // Failing to read a key counts as the end of the pickle, but a key without a value is an error.
  for (std::string_view key, value; pickle.ReadData(&key);) {
    if (!pickle.ReadData(&value)) return false;
    (*params)[std::string(key)] = value;
  }
  return true;
}

FieldTrialList::FieldTrialList(PersistentMemoryAllocator* allocator) : allocator_(allocator) {
  // Terminates the process if another list still exists.
  CHECK(!g_list.exchange(this));
  FeatureList::activate_trial_ = [](FieldTrial& trial) { trial.ActivateGroup(); };
}

FieldTrialList::~FieldTrialList() {
  // `Announce` still uses the list after it has released the lock, so no announcement may be
  // running here.
  CHECK(announcements_in_progress_ == 0);
  FeatureList::activate_trial_ = nullptr;
  g_list = nullptr;
}

void FieldTrialList::AddObserver(Observer* observer, bool includes_low_anonymity) {
  const AutoLock hold(lock_);
  (includes_low_anonymity ? observers_including_low_anonymity_ : observers_).push_back(observer);
}

// Doesn't mark the trial as reported, so a later activation still notifies the observers and sets
// `activated` in the same record.
void FieldTrialList::AddToAllocator(FieldTrial* trial) {
  const AutoLock hold(lock_);
  WriteRecord(*trial);
}

bool FieldTrialList::GetParamsFromSharedMemory(const FieldTrial& trial, FieldTrialParams* params) {
  FieldTrialList* const list = g_list;
  if (!list || !list->allocator_) return false;
  const AutoLock hold(list->lock_);
  if (!trial.record_) return false;
  size_t size = 0;
  const auto* const entry = list->allocator_->GetAsObject<FieldTrialEntry>(trial.record_, &size);
  CHECK(entry);
  return entry->GetParams(size, params);
}

void FieldTrialList::Announce(FieldTrial& trial) {
  std::vector<Observer*> observers;
  {
    const AutoLock hold(lock_);
    // Threads that activate the same trial at once are ordered by the lock, and only the first
    // gets past this line. The flag must be set before `WriteRecord`, which copies it into the
    // record.
    if (std::exchange(trial.is_reported_, true)) return;
    ++announcements_in_progress_;
    WriteRecord(trial);
    if (!trial.options_.is_low_anonymity) observers = observers_;
    observers.insert(observers.end(), observers_including_low_anonymity_.begin(),
                     observers_including_low_anonymity_.end());
  }
  // The lock is free here, so an observer may itself activate another trial, which takes the lock
  // again.
  for (Observer* const observer : observers)
    observer->OnFieldTrialGroupFinalized(trial, trial.group_name_);
  --announcements_in_progress_;
}

void FieldTrialList::WriteRecord(FieldTrial& trial) {
  if (!allocator_ || allocator_->IsReadOnly()) return;
  const FieldTrial::State state = trial.GetState();
  if (trial.record_) {
    auto* const entry = allocator_->GetAsObject<FieldTrialEntry>(trial.record_);
    CHECK(entry);
    entry->activated = state.activated;
    return;
  }

  const Pickle pickle = PickleOf(state);
  const std::span<const uint8_t> bytes = pickle.bytes();
  const RecordRef ref =
      allocator_->Allocate(sizeof(FieldTrialEntry) + bytes.size(), FieldTrialEntry::kTypeId);
  auto* const entry = allocator_->GetAsObject<FieldTrialEntry>(ref);
  CHECK(entry);
  entry->activated = state.activated;
  entry->pickle_size = bytes.size();
  memcpy(reinterpret_cast<uint8_t*>(entry + 1), bytes.data(), bytes.size());
  // The record is complete before it becomes iterable, so that readers don't find it half written.
  allocator_->MakeIterable(ref);
  trial.record_ = ref;
}

FieldTrialParamAssociator* FieldTrialParamAssociator::GetInstance() {
  static auto* const instance = new FieldTrialParamAssociator;
  return instance;
}

void FieldTrialParamAssociator::AssociateFieldTrialParams(std::string_view trial_name,
                                                          std::string_view group_name,
                                                          FieldTrialParams params) {
  const AutoLock hold(lock_);
  // Replaces parameters that were stored earlier for the same trial and group.
  params_[{std::string(trial_name), std::string(group_name)}] = std::move(params);
}

bool FieldTrialParamAssociator::GetFieldTrialParams(FieldTrial* trial, FieldTrialParams* params) {
  return trial &&
         (GetFieldTrialParamsWithoutFallback(trial->trial_name(), trial->GetGroupName(), params) ||
          FieldTrialList::GetParamsFromSharedMemory(*trial, params));
}

// Unlike `GetFieldTrialParams`, doesn't activate the trial. `PickleOf` relies on this, because
// activating would take the list's lock a second time. Leaves `params` unchanged if nothing is
// found.
bool FieldTrialParamAssociator::GetFieldTrialParamsWithoutFallback(const std::string& trial_name,
                                                                   const std::string& group_name,
                                                                   FieldTrialParams* params) {
  const AutoLock hold(lock_);
  const auto found = params_.find({trial_name, group_name});
  if (found == params_.end()) return false;
  *params = found->second;
  return true;
}

}  // namespace base
