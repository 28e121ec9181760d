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

// The most bytes that a text about an application may have. The updater sends such texts in one
// update check for all applications, and the update server may refuse a check that is too large.
inline constexpr size_t kMaxAppTextSize = 1024;

// What the event-logging server wants to see again.
struct RemoteLoggingCookie {
  bool operator==(const RemoteLoggingCookie&) const = default;

  std::string value;
  base::Time expiration;
};

// The registered applications, and a few facts about the updater. It adds to the engine's record of
// each application what only the updater knows; `RegistrationRequest` says what these values mean.
//
// Ids ignore ASCII case. Paths need not be UTF-8. What is missing or of another type reads as
// empty. The object keeps nothing itself, so several may be made over the same prefs, to whose
// sequence they belong.
class PersistedData final : public update_client::UpdateClientPersistedData,
                            public base::RefCountedThreadSafe<PersistedData> {
 public:
  // Beside those of the engine.
  static void RegisterPrefs(prefs::PrefRegistry& registry);

  // `pref_service` must exist whenever this object is used. `activity` may be null. Writes what it
  // finds to the history.
  PersistedData(UpdaterScope scope, prefs::PrefService* pref_service,
                std::unique_ptr<update_client::ActivityDataService> activity);

  UpdaterScope scope() const { return scope_; }

  // Stores what `request` has a value for, and leaves the rest. Ignores texts of more than
  // `kMaxAppTextSize` bytes, and checks nothing else.
  void RegisterApp(const RegistrationRequest& request);

  // An application is registered when its record has a valid version. The ids are in lower case and
  // sorted.
  std::vector<std::string> GetAppIds() const;
  bool IsRegistered(const std::string& id) const { return GetProductVersion(id).IsValid(); }

  // Whether there is, or was, any record under this id.
  bool HasApp(const std::string& id) const;
  bool RemoveApp(const std::string& id);

  // All that is known of an application, for whoever may have to put it back. Nothing, there as
  // here, stands for no record.
  std::optional<base::Value::Dict> GetRecord(const std::string& id) const;
  void PutRecord(const std::string& id, std::optional<base::Value::Dict> record);

  base::FilePath GetProductVersionPath(const std::string& id) const;
  void SetProductVersionPath(const std::string& id, const base::FilePath& path);
  std::string GetProductVersionKey(const std::string& id) const;

  std::string GetAP(const std::string& id) const;
  base::FilePath GetAPPath(const std::string& id) const;
  void SetAPPath(const std::string& id, const base::FilePath& path);
  std::string GetAPKey(const std::string& id) const;

  // The first brand code stays for good.
  std::string GetBrandCode(const std::string& id) const;
  void SetBrandCode(const std::string& id, const std::string& brand_code);
  base::FilePath GetBrandPath(const std::string& id) const;
  void SetBrandPath(const std::string& id, const base::FilePath& path);

  base::FilePath GetExistenceCheckerPath(const std::string& id) const;
  void SetExistenceCheckerPath(const std::string& id, const base::FilePath& path);

  std::string GetLang(const std::string& id) const;

  // Whether a licence agreement has to be accepted before the updater may use the network.
  bool GetEulaRequired() const;
  void SetEulaRequired(bool required);

  // Whether an application other than the updater's own was ever registered.
  bool GetHadApps() const;
  // To be called for each that is.
  void NoteApp(const std::string& id);

  // When a check of all applications last succeeded, and when the periodic tasks last began. Times
  // that were never set are null.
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
