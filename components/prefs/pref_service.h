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

// The result of reading the preferences file. The numbers appear in logs.
enum class PrefInitializationStatus {
  kWaiting = 0,  // The file isn't read yet, or its directory doesn't exist.
  kSuccess = 1,
  kCreatedNewStore = 2,  // The file didn't exist.
  kError = 3,
};

// Reads and writes registered preferences. A read returns the value in the store or, if there is
// none, the registered default. A write changes the store. Must be used on the store's sequence.
//
// Using preferences that aren't registered is a programming error: reading or clearing one ends the
// process, and setting one is only logged and changes nothing. Using a preference with another type
// than the registered one ends the process.
class PrefService final : private JsonPrefStore::Observer {
 public:
  class PrefObserver {
   public:
    virtual void OnPreferenceChanged(PrefService& service, std::string_view path) = 0;

   protected:
    ~PrefObserver() = default;
  };

  // Called once with the result of reading the store, also after success. Isn't called if the
  // directory of the file doesn't exist.
  using ReadErrorCallback = base::OnceCallback<void(PrefReadError)>;

  // Reads the store before it returns, unless the store has been read already. Blocks.
  PrefService(base::scoped_refptr<JsonPrefStore> user_store,
              base::scoped_refptr<const PrefRegistry> registry,
              ReadErrorCallback read_error_callback = nullptr);
  // Reads the store in the background. Until `on_read` is called, all preferences have their
  // default values and must not be changed.
  PrefService(base::scoped_refptr<JsonPrefStore> user_store,
              base::scoped_refptr<const PrefRegistry> registry, base::OnceClosure on_read,
              ReadErrorCallback read_error_callback = nullptr);
  PrefService(const PrefService&) = delete;
  PrefService& operator=(const PrefService&) = delete;
  ~PrefService();

  PrefInitializationStatus GetInitializationStatus() const;
  // Calls `callback` once, when the next read of the store has finished. `succeeded` is false if
  // the directory of the file doesn't exist. Once a read has failed in this way, `callback` is
  // never called.
  void AddPrefInitObserver(base::OnceCallback<void(bool succeeded)> callback);

  // Returns the stored value. If there is none, or if its type isn't the registered one, returns
  // the default. The returned reference is valid until the preference changes.
  const base::Value& GetValue(std::string_view path) const;
  bool GetBoolean(std::string_view path) const { return GetValue(path).GetBool(); }
  int GetInteger(std::string_view path) const { return GetValue(path).GetInt(); }
  const std::string& GetString(std::string_view path) const { return GetValue(path).GetString(); }
  const base::Value::Dict& GetDict(std::string_view path) const { return GetValue(path).GetDict(); }
  const base::Value::List& GetList(std::string_view path) const { return GetValue(path).GetList(); }
  // Returns the null time if the stored value isn't a time.
  base::Time GetTime(std::string_view path) const;

  // Returns null if no preference is registered for `path`.
  const PrefRegistry::Preference* FindPreference(std::string_view path) const {
    return registry_->Find(path);
  }

  void Set(std::string_view path, base::Value value);
  void SetTime(std::string_view path, base::Time time);
  // Removes the stored value, so that the preference has its default again.
  void ClearPref(std::string_view path);

  // The following functions call those of the same name in `JsonPrefStore`.
  void CommitPendingWrite(base::OnceClosure reply = nullptr, base::OnceClosure done = nullptr);
  bool HasLastWriteFailed() const { return user_store_->HasLastWriteFailed(); }
  void SchedulePendingLossyWrites() { user_store_->SchedulePendingLossyWrites(); }

  // Calls `observer` after each change of the preference `path`.
  void AddPrefObserver(std::string_view path, PrefObserver* observer);
  void RemovePrefObserver(std::string_view path, PrefObserver* observer);
  // Calls `observer` after each change of any preference. These observers are called before those
  // of a single preference.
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
  // True if the directory of the file was missing when the store was read. In this case, later
  // reads don't call `init_observers_`.
  bool initialization_failed_ = false;
  std::vector<base::OnceCallback<void(bool)>> init_observers_;
  base::ObserverList<PrefObserver> observers_of_all_;
  std::map<std::string, base::ObserverList<PrefObserver>, std::less<>> observers_;
};

// Changes a preference that is a dictionary or a list, without copying it. When the object is
// destroyed, the observers are called and a write is scheduled:
//
//   prefs::ScopedDictPrefUpdate update(service, "apps");
//   update.Get().EnsureDict(id).Set("version", "1.2");
//
// `service` must outlive the object.
class ScopedUserPrefUpdateBase {
 public:
  ScopedUserPrefUpdateBase(const ScopedUserPrefUpdateBase&) = delete;
  ScopedUserPrefUpdateBase& operator=(const ScopedUserPrefUpdateBase&) = delete;

 protected:
  // `empty` is an empty value of the preference's type.
  ScopedUserPrefUpdateBase(PrefService& service, std::string_view path, base::Value empty)
      : service_(service), path_(path), fallback_(std::move(empty)) {}
  ~ScopedUserPrefUpdateBase();

  // Returns the stored value. If there is none, stores a copy of the default first. If the
  // preference isn't registered, logs that and returns a temporary value that is never stored.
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
