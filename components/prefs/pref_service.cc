/*
 * Puts a registry of defaults and types in front of a store of saved values. Reads take the stored
 * value if its type fits and the default otherwise, and writes go to the store, which reports each
 * changed key back so that the service can tell its own observers. A change made directly on a
 * shared store can therefore reach them too. The scoped updates work differently: they hand out
 * the stored value itself, and tell the store about the change once, when they are destroyed.
 */
#include "components/prefs/pref_service.h"

#include <utility>

#include "base/diagnostics/check_error.h"
#include "base/diagnostics/crash_key.h"

namespace prefs {
namespace {

// The number that stands for the user's store in log records.
constexpr int kUserStoreNumber = 4;

}  // namespace

PrefService::PrefService(base::scoped_refptr<JsonPrefStore> user_store,
                         base::scoped_refptr<const PrefRegistry> registry,
                         ReadErrorCallback read_error_callback)
    : user_store_(std::move(user_store)),
      registry_(std::move(registry)),
      read_error_callback_(std::move(read_error_callback)) {
  // A notification from this read can't reach the service, which starts to observe only
  // afterwards. The lines below therefore set the failure flag and report the error themselves;
  // init observers can't exist yet.
  if (!user_store_->IsInitializationComplete()) user_store_->ReadPrefs();
  user_store_->AddObserver(this);
  initialization_failed_ = !user_store_->IsInitializationComplete();
  ReportReadError();
}

PrefService::PrefService(base::scoped_refptr<JsonPrefStore> user_store,
                         base::scoped_refptr<const PrefRegistry> registry,
                         base::OnceClosure on_read, ReadErrorCallback read_error_callback)
    : user_store_(std::move(user_store)),
      registry_(std::move(registry)),
      on_read_(std::move(on_read)),
      read_error_callback_(std::move(read_error_callback)) {
  user_store_->AddObserver(this);
  if (user_store_->IsInitializationComplete()) {
    // No read is started in this case, so the completion is handled here, and `on_read` runs
    // before the constructor returns.
    OnInitializationCompleted(true);
  } else {
    user_store_->ReadPrefsAsync();
  }
}

PrefService::~PrefService() {
  // The store is reference-counted and may outlive the service, so it must not keep a pointer to
  // it.
  user_store_->RemoveObserver(this);
  LOG_IF(WARNING, !init_observers_.empty()) << "Init observer found at shutdown.";
}

void PrefService::AddPrefInitObserver(base::OnceCallback<void(bool)> callback) {
  init_observers_.push_back(std::move(callback));
}

PrefInitializationStatus PrefService::GetInitializationStatus() const {
  if (!user_store_->IsInitializationComplete()) return PrefInitializationStatus::kWaiting;
  switch (user_store_->read_error()) {
    case PrefReadError::kNone:
      return PrefInitializationStatus::kSuccess;
    case PrefReadError::kNoFile:
      return PrefInitializationStatus::kCreatedNewStore;
    default:
      return PrefInitializationStatus::kError;
  }
}

const PrefRegistry::Preference& PrefService::GetPreference(std::string_view path) const {
  const PrefRegistry::Preference* preference = FindPreference(path);
  CHECK_LOGGED(preference) << path;
  return *preference;
}

const base::Value& PrefService::GetValue(std::string_view path) const {
  const base::Value& default_value = GetPreference(path).default_value;
  const base::Value* value = user_store_->GetValue(path);
  if (!value) return default_value;
  // Types are compared without conversion: with a default of 5, a stored 7.0 is a double, so the
  // result is 5. The typed getters rely on this when the file holds something unexpected.
  if (value->type() == default_value.type()) return *value;
  LOG(WARNING) << "Expected type for " << path << " is " << default_value.type() << " but got "
               << value->type() << " in store " << kUserStoreNumber;
  return default_value;
}

base::Time PrefService::GetTime(std::string_view path) const {
  // Times are stored as text, so only this flag tells them from ordinary string preferences.
  CHECK_LOGGED(GetPreference(path).is_time) << path;
  return base::Time::FromInternalValue(base::ValueToInt64(&GetValue(path)).value_or(0));
}

void PrefService::Set(std::string_view path, base::Value value) {
  const PrefRegistry::Preference* preference = FindPreference(path);
  if (!preference) {
    DUMP_WILL_BE_NOTREACHED() << "Trying to write an unregistered pref: " << path;
    return;
  }
  CHECK_EQ(preference->default_value.type(), value.type()) << path;
  user_store_->SetValue(path, std::move(value), preference->write);
}

void PrefService::SetTime(std::string_view path, base::Time time) {
  Set(path, base::Int64ToValue(time.ToInternalValue()));
}

void PrefService::ClearPref(std::string_view path) {
  user_store_->RemoveValue(path, GetPreference(path).write);
}

void PrefService::CommitPendingWrite(base::OnceClosure reply, base::OnceClosure done) {
  user_store_->CommitPendingWrite(std::move(reply), std::move(done));
}

void PrefService::AddPrefObserver(std::string_view path, PrefObserver* observer) {
  observers_[std::string(path)].AddObserver(observer);
}

void PrefService::RemovePrefObserver(std::string_view path, PrefObserver* observer) {
  observers_[std::string(path)].RemoveObserver(observer);
}

void PrefService::OnPrefValueChanged(std::string_view key) {
  // Keys without a registration are dropped here, even for those who observe everything.
  if (!FindPreference(key)) return;
  observers_of_all_.Notify(&PrefObserver::OnPreferenceChanged, std::ref(*this), key);
  // `find` adds no empty list for a key that nobody observes, as `operator[]` would.
  const auto found = observers_.find(key);
  if (found != observers_.end())
    found->second.Notify(&PrefObserver::OnPreferenceChanged, std::ref(*this), key);
}

void PrefService::OnInitializationCompleted(bool succeeded) {
  if (!initialization_failed_) {
    initialization_failed_ = !succeeded;
    // The member is emptied before the callbacks run, so one that adds another init observer
    // doesn't change the vector being walked. The new one waits for the next read.
    for (auto& callback : std::exchange(init_observers_, {})) std::move(callback).Run(succeeded);
  }
  ReportReadError();
  if (on_read_) std::move(on_read_).Run();
}

void PrefService::ReportReadError() {
  if (read_error_callback_ && user_store_->IsInitializationComplete())
    std::move(read_error_callback_).Run(user_store_->read_error());
}

ScopedUserPrefUpdateBase::~ScopedUserPrefUpdateBase() {
  // `used_` stays false if `GetValue` was never called or found no registration. In the second
  // case, `GetPreference` would end the process here.
  if (used_) service_.user_store_->ReportValueChanged(path_, service_.GetPreference(path_).write);
}

base::Value& ScopedUserPrefUpdateBase::GetValue() {
  const PrefRegistry::Preference* preference = service_.FindPreference(path_);
  if (!preference) {
    ReportUnregistered();
    return fallback_;
  }
  // `fallback_` also carries the type that the subclass expects, so a list update of a dictionary
  // preference ends here.
  CHECK_EQ(preference->default_value.type(), fallback_.type()) << path_;
  used_ = true;
  // The value is looked up at each call, since it may have been replaced in the meantime.
  JsonPrefStore& store = *service_.user_store_;
  const base::Value* value = store.GetValue(path_);
  // A stored value of the wrong type is replaced too, so that `GetDict` or `GetList` in the
  // subclass succeeds. Observers hear nothing until the destructor reports this step and the
  // caller's changes together.
  if (!value || value->type() != fallback_.type())
    store.SetValueSilently(path_, preference->default_value.Clone(), preference->write);
  return *store.GetMutableValue(path_);
}

void ScopedUserPrefUpdateBase::ReportUnregistered() const {
  static base::CrashKeyString* const keys[] = {
      AllocateCrashKeyString("ScopedUserPrefUpdate-PrevServiceStatus", base::CrashKeySize::k32),
      AllocateCrashKeyString("ScopedUserPrefUpdate-FindPreference", base::CrashKeySize::k32),
      AllocateCrashKeyString("ScopedUserPrefUpdate-Type", base::CrashKeySize::k32)};
  // The three scoped strings must live until the log line below, because their destructors clear
  // the keys.
  const base::ScopedCrashKeyString status(
      keys[0], std::to_string(static_cast<int>(service_.GetInitializationStatus())));
  const base::ScopedCrashKeyString is_known(keys[1], "No");
  const base::ScopedCrashKeyString type(keys[2], "-1");
  DUMP_WILL_BE_NOTREACHED() << "Trying to get an unregistered pref: " << path_;
}

}  // namespace prefs
