#ifndef COMPONENTS_UPDATE_CLIENT_STORES_PERSISTED_DATA_H_
#define COMPONENTS_UPDATE_CLIENT_STORES_PERSISTED_DATA_H_

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/functional/callback.h"
#include "base/memory/weak_ptr.h"
#include "base/values/values.h"
#include "components/prefs/pref_registry.h"
#include "components/prefs/pref_service.h"
#include "components/update_client/model/persisted_data_interface.h"

namespace update_client {

// The preference with the data of all applications: {"apps": {"<id in lower case>": {...}}}. The
// program that uses the engine may store keys of its own there.
inline constexpr char kPersistedDataPreference[] = "updateclientdata";
inline constexpr char kPersistedAppsKey[] = "apps";

void RegisterPersistedDataPrefs(prefs::PrefRegistry& registry);

// Returns the data of an application. `root` is the dictionary of `kPersistedDataPreference`.
// Returns null if there is no data.
const base::Value::Dict* FindAppKey(std::string_view id, const base::Value::Dict& root);
// Returns the data of an application, like `FindAppKey`. If there is none, creates it with the
// install date `kDateFirstTime`.
base::Value::Dict& GetOrCreateAppKey(std::string_view id, base::Value::Dict& root);

// Stores the engine's data in preferences.
class UpdateClientPersistedData : public UpdateClientPersistedDataInterface {
 public:
  // Every function calls this callback to get the preferences. If the callback returns null,
  // getters return what they return for missing values, and setters do nothing.
  using PrefServiceProvider = base::RepeatingCallback<prefs::PrefService*()>;

  // `RegisterPersistedDataPrefs` must have registered the preferences. If `activity` is null, no
  // application counts as used. Completion callbacks that are pending when this object is destroyed
  // may never run.
  UpdateClientPersistedData(PrefServiceProvider provider,
                            std::unique_ptr<ActivityDataService> activity);
  ~UpdateClientPersistedData() override;

  void SetLastUpdateCheckError(const CategorizedError& error) override;
  int32_t GetDateLastRollCall(const std::string& id) const override;
  int32_t GetDateLastActive(const std::string& id) const override;
  std::string GetPingFreshness(const std::string& id) const override;
  void SetDateLastData(const std::vector<std::string>& ids, int32_t datenum,
                       base::OnceClosure done) override;
  void SetDateLastActive(const std::string& id, int32_t datenum) override;
  void SetDateLastRollCall(const std::string& id, int32_t datenum) override;
  int32_t GetInstallDate(const std::string& id) const override;
  void SetInstallDate(const std::string& id, int32_t datenum) override;
  std::string GetInstallId(const std::string& id) const override;
  void SetInstallId(const std::string& id, const std::string& install_id) override;
  std::string GetCohort(const std::string& id) const override;
  std::string GetCohortHint(const std::string& id) const override;
  std::string GetCohortName(const std::string& id) const override;
  void SetCohort(const std::string& id, const std::string& cohort) override;
  void SetCohortHint(const std::string& id, const std::string& cohort_hint) override;
  void SetCohortName(const std::string& id, const std::string& cohort_name) override;
  void GetActiveBits(const std::vector<std::string>& ids,
                     ActiveBitsCallback callback) const override;
  int32_t GetDaysSinceLastRollCall(const std::string& id) const override;
  int32_t GetDaysSinceLastActive(const std::string& id) const override;
  base::Version GetProductVersion(const std::string& id) const override;
  void SetProductVersion(const std::string& id, const base::Version& version) override;
  base::Version GetMaxPreviousProductVersion(const std::string& id) const override;
  void SetMaxPreviousProductVersion(const std::string& id, const base::Version& version) override;
  std::string GetFingerprint(const std::string& id) const override;
  void SetFingerprint(const std::string& id, const std::string& fingerprint) override;
  std::string GetUserId(const std::string& id) const override;
  void SetUserId(const std::string& id, const std::string& user_id) override;
  base::Time GetThrottleUpdatesUntil() const override;
  void SetThrottleUpdatesUntil(base::Time time) override;

 private:
  const base::Value::Dict* FindApp(std::string_view id) const;
  int32_t GetAppDate(std::string_view id, std::string_view key) const;
  std::string GetAppString(std::string_view id, std::string_view key) const;
  void SetAppValue(std::string_view id, std::string_view key, base::Value value);
  void RecordRollCall(const std::vector<std::string>& ids, int32_t datenum, base::OnceClosure done,
                      const std::set<std::string>& active_ids);

  const PrefServiceProvider provider_;
  const std::unique_ptr<ActivityDataService> activity_;
  base::WeakPtrFactory<UpdateClientPersistedData> weak_factory_{this};
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_STORES_PERSISTED_DATA_H_
