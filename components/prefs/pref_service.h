#ifndef COMPONENTS_PREFS_PREF_SERVICE_H_
#define COMPONENTS_PREFS_PREF_SERVICE_H_

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/observer_list/observer_list.h"
#include "base/time/time.h"
#include "base/values/values.h"
#include "components/prefs/json_pref_store.h"
#include "components/prefs/pref_registry.h"

namespace prefs {

// The numbers appear in logs.
enum class PrefInitializationStatus {
  kWaiting = 0,  // Not read yet, or the file's directory doesn't exist.
  kSuccess = 1,
  kCreatedNewStore = 2,  // There was no file.
  kError = 3,
};

// Preferences by their registered names: a read gives what the user store holds, or else the
// registered default, and a write goes to the store. Belongs to the store's sequence.
//
// To read a preference that isn't registered, or to use one as another type than registered, ends
// the process. To write one that isn't registered is reported and changes nothing.
class PrefService final : private JsonPrefStore::Observer {
 public:
  class PrefObserver {
   public:
    virtual void OnPreferenceChanged(PrefService& service, std::string_view path) = 0;

   protected:
    ~PrefObserver() = default;
  };

  // Told once how the read went, also if it went well, but not if the directory doesn't exist.
  using ReadErrorCallback = base::OnceCallback<void(PrefReadError)>;

  // Reads the store now, unless it has been read.
  PrefService(base::scoped_refptr<JsonPrefStore> user_store,
              base::scoped_refptr<const PrefRegistry> registry,
              ReadErrorCallback read_error_callback = nullptr);
  // Doesn't block. Until `on_read` runs, all preferences have their defaults and must not be
  // changed.
  PrefService(base::scoped_refptr<JsonPrefStore> user_store,
              base::scoped_refptr<const PrefRegistry> registry, base::OnceClosure on_read,
              ReadErrorCallback read_error_callback = nullptr);
  PrefService(const PrefService&) = delete;
  PrefService& operator=(const PrefService&) = delete;
  ~PrefService();

  PrefInitializationStatus GetInitializationStatus() const;
  // Runs when the store's next read ends, with whether it could be initialized.
  void AddPrefInitObserver(base::OnceCallback<void(bool succeeded)> callback);

  // References are valid until the preference changes.
  const base::Value& GetValue(std::string_view path) const;
  bool GetBoolean(std::string_view path) const { return GetValue(path).GetBool(); }
  int GetInteger(std::string_view path) const { return GetValue(path).GetInt(); }
  const std::string& GetString(std::string_view path) const { return GetValue(path).GetString(); }
  const base::Value::Dict& GetDict(std::string_view path) const { return GetValue(path).GetDict(); }
  const base::Value::List& GetList(std::string_view path) const { return GetValue(path).GetList(); }
  // The null time when something else is stored.
  base::Time GetTime(std::string_view path) const;

  // Null when it isn't registered.
  const PrefRegistry::Preference* FindPreference(std::string_view path) const {
    return registry_->Find(path);
  }

  void Set(std::string_view path, base::Value value);
  void SetTime(std::string_view path, base::Time time);
  // Back to the default.
  void ClearPref(std::string_view path);

  // See `JsonPrefStore`.
  void CommitPendingWrite(base::OnceClosure reply = nullptr, base::OnceClosure done = nullptr);
  bool HasLastWriteFailed() const { return user_store_->HasLastWriteFailed(); }
  void SchedulePendingLossyWrites() { user_store_->SchedulePendingLossyWrites(); }

  // Told after each change of this preference.
  void AddPrefObserver(std::string_view path, PrefObserver* observer);
  void RemovePrefObserver(std::string_view path, PrefObserver* observer);
  // Told of changes of any preference, before the others.
  void AddPrefObserverAllPrefs(PrefObserver* observer) { observers_of_all_.AddObserver(observer); }
  void RemovePrefObserverAllPrefs(PrefObserver* observer) {
    observers_of_all_.RemoveObserver(observer);
  }

 private:
  friend class ScopedUserPrefUpdateBase;

  void OnPrefValueChanged(std::string_view key) override;
  void OnInitializationCompleted(bool succeeded) override;
  void ReportReadError();

  const PrefRegistry::Preference& GetPreference(std::string_view path) const;

  const base::scoped_refptr<JsonPrefStore> user_store_;
  const base::scoped_refptr<const PrefRegistry> registry_;
  base::OnceClosure on_read_;
  ReadErrorCallback read_error_callback_;
  // After a read that has failed, no other is reported.
  bool initialization_failed_ = false;
  std::vector<base::OnceCallback<void(bool)>> init_observers_;
  base::ObserverList<PrefObserver> observers_of_all_;
  std::map<std::string, base::ObserverList<PrefObserver>, std::less<>> observers_;
};

// Changes a dictionary or list preference in place. Observers hear of it, and the store writes it,
// when the object goes:
//
//   prefs::ScopedDictPrefUpdate update(service, "apps");
//   update.Get().EnsureDict(id).Set("version", "1.2");
//
// The service lives longer.
class ScopedUserPrefUpdateBase {
 public:
  ScopedUserPrefUpdateBase(const ScopedUserPrefUpdateBase&) = delete;
  ScopedUserPrefUpdateBase& operator=(const ScopedUserPrefUpdateBase&) = delete;

 protected:
  // `empty` says which type is wanted.
  ScopedUserPrefUpdateBase(PrefService& service, std::string_view path, base::Value empty)
      : service_(service), path_(path), fallback_(std::move(empty)) {}
  ~ScopedUserPrefUpdateBase();

  // The stored value, at first a copy of the default. For a preference that isn't registered it is
  // one that nobody else sees, and that is reported.
  base::Value& GetValue();

 private:
  void ReportUnregistered() const;

  PrefService& service_;
  const std::string path_;
  bool used_ = false;
  base::Value fallback_;
};

class ScopedDictPrefUpdate : private ScopedUserPrefUpdateBase {
 public:
  ScopedDictPrefUpdate(PrefService& service, std::string_view path)
      : ScopedUserPrefUpdateBase(service, path, base::Value::Dict()) {}
  base::Value::Dict& Get() { return GetValue().GetDict(); }
};

class ScopedListPrefUpdate : private ScopedUserPrefUpdateBase {
 public:
  ScopedListPrefUpdate(PrefService& service, std::string_view path)
      : ScopedUserPrefUpdateBase(service, path, base::Value::List()) {}
  base::Value::List& Get() { return GetValue().GetList(); }
};

}  // namespace prefs

#endif  // COMPONENTS_PREFS_PREF_SERVICE_H_
