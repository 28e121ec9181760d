#ifndef LUMET_UPDATER_STATE_PERSISTED_DATA_H_
#define LUMET_UPDATER_STATE_PERSISTED_DATA_H_

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file_path.h"
#include "base/memory/ref_counted.h"
#include "base/time/time.h"
#include "components/prefs/pref_service.h"
#include "components/update_client/stores/persisted_data.h"
#include "lumet/updater/service/records.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The maximum size of a text about an application, in bytes. The texts of all applications are sent
// in one update check, which the update server may refuse if it is too large.
inline constexpr size_t kMaxAppTextSize = 1024;

// The key of the pref that `PersistedData::GetEulaRequired` reads. Never rename it: older and newer
// versions of the updater use the same prefs files.
inline constexpr char kEulaRequired[] = "eula_required";

// A cookie from the event-logging server. The updater returns it with the next upload.
struct RemoteLoggingCookie {
  bool operator==(const RemoteLoggingCookie&) const = default;

  std::string value;
  base::Time expiration;
};

// What the updater stores about the registered applications and about itself. For each application,
// the prefs contain a record with the values that the update client needs. This class also stores
// the updater's own values in these records. `RegistrationRequest` explains the updater's values.
//
// Comparisons of IDs ignore ASCII case. Paths don't have to be valid UTF-8. Values that are
// missing, or have the wrong type, are read as empty.
//
// This class has no data of its own besides the prefs. So several objects can use the same prefs,
// on the sequence of these prefs.
class PersistedData final : public update_client::UpdateClientPersistedData,
                            public base::RefCountedThreadSafe<PersistedData> {
 public:
  // Registers the prefs that only the updater uses. Also call `RegisterPersistedDataPrefs`, which
  // registers the prefs of the update client.
  static void RegisterPrefs(prefs::PrefRegistry& registry);

  // `pref_service` must outlive this object. `activity` may be null. Writes a PERSISTED_DATA event
  // to the history.
  PersistedData(UpdaterScope scope, prefs::PrefService* pref_service,
                std::unique_ptr<update_client::ActivityDataService> activity);

  UpdaterScope scope() const { return scope_; }

  // Stores the values that `request` contains. The application keeps its other values, except for
  // property lists in a folder that it has left. Ignores texts that are longer than
  // `kMaxAppTextSize`. Makes no other checks.
  void RegisterApp(const RegistrationRequest& request);

  // Returns the IDs of all registered applications, sorted and in lower case. An application is
  // registered if its record contains a valid version.
  std::vector<std::string> GetAppIds() const;
  bool IsRegistered(const std::string& id) const { return GetProductVersion(id).IsValid(); }

  // Returns whether there is a record for `id`, with or without a valid version.
  bool HasApp(const std::string& id) const;
  // Deletes the record for `id`. Returns whether there was one.
  bool RemoveApp(const std::string& id);

  // These functions save and restore the whole record of an application. std::nullopt means that
  // there is no record.
  std::optional<base::Value::Dict> GetRecord(const std::string& id) const;
  void PutRecord(const std::string& id, std::optional<base::Value::Dict> record);

  base::FilePath GetProductVersionPath(const std::string& id) const;
  void SetProductVersionPath(const std::string& id, const base::FilePath& path);
  std::string GetProductVersionKey(const std::string& id) const;

  std::string GetAP(const std::string& id) const;
  base::FilePath GetAPPath(const std::string& id) const;
  void SetAPPath(const std::string& id, const base::FilePath& path);
  std::string GetAPKey(const std::string& id) const;

  // `SetBrandCode` does nothing if the application already has a brand code.
  std::string GetBrandCode(const std::string& id) const;
  void SetBrandCode(const std::string& id, const std::string& brand_code);
  base::FilePath GetBrandPath(const std::string& id) const;
  void SetBrandPath(const std::string& id, const base::FilePath& path);

  base::FilePath GetExistenceCheckerPath(const std::string& id) const;
  void SetExistenceCheckerPath(const std::string& id, const base::FilePath& path);

  std::string GetLang(const std::string& id) const;

  // Whether a user must accept a license agreement before the updater may use the network.
  bool GetEulaRequired() const;
  void SetEulaRequired(bool required);

  // Whether `NoteApp` has been called for an application besides the updater's own ones.
  bool GetHadApps() const;
  // Makes `GetHadApps` return true from now on, unless `id` is one of the updater's own
  // applications. Must be called when a client registers or installs an application.
  void NoteApp(const std::string& id);

  // The time when an update check of all applications last succeeded, and the time when the updater
  // last started its periodic tasks. `base::Time()` means never.
  base::Time GetLastChecked() const;
  void SetLastChecked(base::Time time);
  base::Time GetLastStarted() const;
  void SetLastStarted(base::Time time);

  base::Time GetNextLoggingAttemptTime() const;
  void SetNextLoggingAttemptTime(base::Time time);

  std::optional<RemoteLoggingCookie> GetRemoteLoggingCookie() const;
  void SetRemoteLoggingCookie(const RemoteLoggingCookie& cookie);
  void ClearRemoteLoggingCookie();

 private:
  friend class base::RefCountedThreadSafe<PersistedData>;
  ~PersistedData() override = default;

  void WriteToHistory() const;
  const base::Value::Dict* FindApps() const;
  const base::Value* FindValue(const std::string& id, std::string_view key) const;
  void SetValue(const std::string& id, std::string_view key, base::Value value);
  std::string GetText(const std::string& id, std::string_view key) const;
  base::FilePath GetPath(const std::string& id, std::string_view key) const;
  void SetPath(const std::string& id, std::string_view key, const base::FilePath& path);

  const UpdaterScope scope_;
  prefs::PrefService& pref_service_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_STATE_PERSISTED_DATA_H_
