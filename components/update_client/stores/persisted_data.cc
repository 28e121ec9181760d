/*
 * Keeps the update data of applications in one dictionary preference, and the throttle time and
 * the last update check error in preferences of their own. Getters go through FindApp and setters
 * through SetAppValue; both ask the provider for the preferences on each call, so these may
 * disappear while the object lives. Ids are converted to lower case before a lookup, so ids that
 * differ only in case share a record. A roll call takes two steps: SetDateLastData asks the
 * activity service which applications were used, then RecordRollCall writes the dates. The
 * preferences must be registered before the object is constructed.
 */
#include "components/update_client/stores/persisted_data.h"

#include <optional>
#include <utility>

#include "base/functional/bind.h"
#include "base/strings/string_util.h"
#include "base/system/identifiers.h"
#include "base/task/sequenced_task_runner.h"

namespace update_client {
namespace {

// These values concern the engine as a whole, so they stay outside the dictionary of applications.
constexpr char kThrottlePreference[] = "updateclientthrottleuntil";
constexpr char kLastErrorPreference[] = "updateclientlastupdatecheckerror";
constexpr char kLastErrorCategoryPreference[] = "updateclientlastupdatecheckerrorcategory";
constexpr char kLastErrorExtraPreference[] = "updateclientlastupdatecheckerrorextracode1";

// The keys in the data of an application.
constexpr char kDateLastRollCall[] = "dlrc";
constexpr char kDateLastActive[] = "dla";
constexpr char kPingFreshness[] = "pf";
constexpr char kInstallDate[] = "installdate";
constexpr char kInstallId[] = "iid";
constexpr char kCohort[] = "cohort";
constexpr char kCohortHint[] = "cohorthint";
constexpr char kCohortName[] = "cohortname";
constexpr char kProductVersion[] = "pv";
constexpr char kMaxPreviousVersion[] = "max_pv";
constexpr char kFingerprint[] = "fp";
constexpr char kUserId[] = "uid";

}  // namespace

// Must run before UpdateClientPersistedData is constructed over the same preferences, since its
// constructor checks that the dictionary is registered.
void RegisterPersistedDataPrefs(prefs::PrefRegistry& registry) {
  registry.RegisterPref(kPersistedDataPreference, base::Value::Dict());
  registry.RegisterTimePref(kThrottlePreference);
  registry.RegisterPref(kLastErrorPreference, 0);
  registry.RegisterPref(kLastErrorCategoryPreference, 0);
  registry.RegisterPref(kLastErrorExtraPreference, 0);
}

// An entry that exists but isn't a dictionary also gives null, so damaged data reads as missing.
const base::Value::Dict* FindAppKey(std::string_view id, const base::Value::Dict& root) {
  const base::Value::Dict* apps = root.FindDict(kPersistedAppsKey);
  return apps ? apps->FindDict(base::ToLowerASCII(id)) : nullptr;
}

base::Value::Dict& GetOrCreateAppKey(std::string_view id, base::Value::Dict& root) {
  base::Value::Dict& apps = root.EnsureDict(kPersistedAppsKey);
  const std::string key = base::ToLowerASCII(id);
  // An entry that isn't a dictionary isn't found here, and the Set below replaces it with a new
  // record.
  if (base::Value::Dict* app = apps.FindDict(key)) return *app;
  // The placeholder kDateFirstTime marks an application that hasn't been counted yet.
  // RecordRollCall replaces it with the day of the first roll call.
  return apps.Set(key, base::Value::Dict().Set(kInstallDate, kDateFirstTime))->GetDict();
}

UpdateClientPersistedData::UpdateClientPersistedData(PrefServiceProvider provider,
                                                     std::unique_ptr<ActivityDataService> activity)
    : provider_(std::move(provider)), activity_(std::move(activity)) {
  // A provider that returns null is accepted here, as in the other functions. Preferences that
  // exist but lack the registration end the program.
  const prefs::PrefService* service = provider_.Run();
  CHECK(!service || service->FindPreference(kPersistedDataPreference));
}

UpdateClientPersistedData::~UpdateClientPersistedData() = default;

const base::Value::Dict* UpdateClientPersistedData::FindApp(std::string_view id) const {
  const prefs::PrefService* service = provider_.Run();
  return service ? FindAppKey(id, service->GetDict(kPersistedDataPreference)) : nullptr;
}

// A value that isn't an integer counts as missing: a date stored as the text "5" gives
// kDateUnknown.
int32_t UpdateClientPersistedData::GetAppDate(std::string_view id, std::string_view key) const {
  const base::Value::Dict* app = FindApp(id);
  return app ? app->FindInt(key).value_or(kDateUnknown) : kDateUnknown;
}

// A stored empty string and a missing value look the same to the caller.
std::string UpdateClientPersistedData::GetAppString(std::string_view id,
                                                    std::string_view key) const {
  const base::Value::Dict* app = FindApp(id);
  const std::string* text = app ? app->FindString(key) : nullptr;
  return text ? *text : std::string();
}

// Writing any value for an unknown application creates its record, so the install date
// kDateFirstTime appears along with it.
void UpdateClientPersistedData::SetAppValue(std::string_view id, std::string_view key,
                                            base::Value value) {
  prefs::PrefService* service = provider_.Run();
  if (!service) return;
  prefs::ScopedDictPrefUpdate update(*service, kPersistedDataPreference);
  GetOrCreateAppKey(id, update.Get()).Set(key, std::move(value));
}

// If an activity service exists, the dates are written later, when it answers. Without one, they
// are written and `done` runs before this function returns.
void UpdateClientPersistedData::SetDateLastData(const std::vector<std::string>& ids,
                                                int32_t datenum, base::OnceClosure done) {
  // This is checked before the activity service is asked, because asking clears the active bits. A
  // negative day or missing preferences thus don't use up the record of activity.
  if (datenum < 0 || !provider_.Run()) {
    base::SequencedTaskRunner::GetCurrentDefault()->PostTask(FROM_HERE, std::move(done));
    return;
  }
  if (!activity_) return RecordRollCall(ids, datenum, std::move(done), {});
  // The weak pointer drops the answer, and `done` with it, if this object is destroyed first.
  activity_->GetAndClearActiveBits(
      ids, base::BindOnce(&UpdateClientPersistedData::RecordRollCall, weak_factory_.GetWeakPtr(),
                          ids, datenum, std::move(done)));
}

void UpdateClientPersistedData::RecordRollCall(const std::vector<std::string>& ids, int32_t datenum,
                                               base::OnceClosure done,
                                               const std::set<std::string>& active_ids) {
  // The preferences are fetched again because they may have gone while the activity service was
  // working. In that case nothing is written, but `done` still runs.
  if (prefs::PrefService* service = provider_.Run()) {
    // `update` must be destroyed before `done` runs, since `done` may destroy the preferences.
    prefs::ScopedDictPrefUpdate update(*service, kPersistedDataPreference);
    for (const std::string& id : ids) {
      base::Value::Dict& app = GetOrCreateAppKey(id, update.Get());
      // Must be read before the next line overwrites the date. A missing date is treated as
      // kDateFirstTime, which is negative, so it counts as a first roll call.
      const bool is_first = app.FindInt(kDateLastRollCall).value_or(kDateFirstTime) < 0;
      app.Set(kDateLastRollCall, datenum);
      // Each roll call gets a new random value, even if the day is the same as before.
      app.Set(kPingFreshness, base::Uuid::GenerateRandomV4().AsLowercaseString());
      // The placeholder becomes the day of this roll call. A missing install date is filled in
      // only at the first roll call: a record with the roll call date 1 and no install date still
      // has none after a roll call on day 5000, because the application is older than that day.
      const std::optional<int> install_date = app.FindInt(kInstallDate);
      if (install_date == kDateFirstTime || (!install_date && is_first))
        app.Set(kInstallDate, datenum);
      // This compares the id exactly as the caller wrote it, although the record is found under
      // its lower case form.
      if (active_ids.contains(id)) {
        app.Set(kDateLastActive, datenum);
        // The install id lasts until the first roll call that finds the application active. Roll
        // calls without activity keep it.
        app.Remove(kInstallId);
      }
    }
  }
  std::move(done).Run();
}

void UpdateClientPersistedData::GetActiveBits(const std::vector<std::string>& ids,
                                              ActiveBitsCallback callback) const {
  // Without an activity service, the empty answer is posted, so the callback doesn't run inside
  // this call.
  if (activity_) return activity_->GetActiveBits(ids, std::move(callback));
  base::SequencedTaskRunner::GetCurrentDefault()->PostTask(
      FROM_HERE, base::BindOnce(std::move(callback), std::set<std::string>()));
}

// The count comes from the activity service and isn't computed from the stored roll call date, so
// the two can disagree.
int32_t UpdateClientPersistedData::GetDaysSinceLastRollCall(const std::string& id) const {
  return activity_ ? activity_->GetDaysSinceLastRollCall(id) : kDateUnknown;
}

int32_t UpdateClientPersistedData::GetDaysSinceLastActive(const std::string& id) const {
  return activity_ ? activity_->GetDaysSinceLastActive(id) : kDateUnknown;
}

// The value is stored without braces, which are added here. A missing value stays empty instead of
// becoming "{}", so callers can recognize it.
std::string UpdateClientPersistedData::GetPingFreshness(const std::string& id) const {
  const std::string freshness = GetAppString(id, kPingFreshness);
  return freshness.empty() ? freshness : base::StrCat({"{", freshness, "}"});
}

int32_t UpdateClientPersistedData::GetDateLastRollCall(const std::string& id) const {
  return GetAppDate(id, kDateLastRollCall);
}

// Changes the date alone. Unlike RecordRollCall, it makes no new ping freshness and doesn't turn
// the install date kDateFirstTime into a day.
void UpdateClientPersistedData::SetDateLastRollCall(const std::string& id, int32_t datenum) {
  SetAppValue(id, kDateLastRollCall, datenum);
}

int32_t UpdateClientPersistedData::GetDateLastActive(const std::string& id) const {
  return GetAppDate(id, kDateLastActive);
}

// Doesn't remove the install id, as a roll call of an active application does.
void UpdateClientPersistedData::SetDateLastActive(const std::string& id, int32_t datenum) {
  SetAppValue(id, kDateLastActive, datenum);
}

int32_t UpdateClientPersistedData::GetInstallDate(const std::string& id) const {
  return GetAppDate(id, kInstallDate);
}

void UpdateClientPersistedData::SetInstallDate(const std::string& id, int32_t datenum) {
  SetAppValue(id, kInstallDate, datenum);
}

std::string UpdateClientPersistedData::GetInstallId(const std::string& id) const {
  return GetAppString(id, kInstallId);
}

void UpdateClientPersistedData::SetInstallId(const std::string& id, const std::string& install_id) {
  SetAppValue(id, kInstallId, install_id);
}

std::string UpdateClientPersistedData::GetCohort(const std::string& id) const {
  return GetAppString(id, kCohort);
}

void UpdateClientPersistedData::SetCohort(const std::string& id, const std::string& cohort) {
  SetAppValue(id, kCohort, cohort);
}

std::string UpdateClientPersistedData::GetCohortHint(const std::string& id) const {
  return GetAppString(id, kCohortHint);
}

void UpdateClientPersistedData::SetCohortHint(const std::string& id,
                                              const std::string& cohort_hint) {
  SetAppValue(id, kCohortHint, cohort_hint);
}

std::string UpdateClientPersistedData::GetCohortName(const std::string& id) const {
  return GetAppString(id, kCohortName);
}

void UpdateClientPersistedData::SetCohortName(const std::string& id,
                                              const std::string& cohort_name) {
  SetAppValue(id, kCohortName, cohort_name);
}

std::string UpdateClientPersistedData::GetFingerprint(const std::string& id) const {
  return GetAppString(id, kFingerprint);
}

void UpdateClientPersistedData::SetFingerprint(const std::string& id,
                                               const std::string& fingerprint) {
  SetAppValue(id, kFingerprint, fingerprint);
}

std::string UpdateClientPersistedData::GetUserId(const std::string& id) const {
  return GetAppString(id, kUserId);
}

void UpdateClientPersistedData::SetUserId(const std::string& id, const std::string& user_id) {
  SetAppValue(id, kUserId, user_id);
}

// A missing or unreadable version gives an invalid Version, so callers must check IsValid() before
// they use it.
base::Version UpdateClientPersistedData::GetProductVersion(const std::string& id) const {
  return base::Version(GetAppString(id, kProductVersion));
}

void UpdateClientPersistedData::SetProductVersion(const std::string& id,
                                                  const base::Version& version) {
  CHECK(version.IsValid());
  SetAppValue(id, kProductVersion, version.GetString());
}

base::Version UpdateClientPersistedData::GetMaxPreviousProductVersion(const std::string& id) const {
  return base::Version(GetAppString(id, kMaxPreviousVersion));
}

// The stored version never decreases. After 1.3, 1.10 and 1.2 it is 1.10, since versions are
// compared number by number and 10 is greater than 3.
void UpdateClientPersistedData::SetMaxPreviousProductVersion(const std::string& id,
                                                             const base::Version& version) {
  CHECK(version.IsValid());
  const base::Version stored = GetMaxPreviousProductVersion(id);
  // An invalid stored version is replaced without a comparison.
  if (!stored.IsValid() || version > stored)
    SetAppValue(id, kMaxPreviousVersion, version.GetString());
}

// The three values are written together, so the category and the extra code belong to the same
// error as the code.
void UpdateClientPersistedData::SetLastUpdateCheckError(const CategorizedError& error) {
  prefs::PrefService* service = provider_.Run();
  if (!service) return;
  service->Set(kLastErrorPreference, error.code);
  service->Set(kLastErrorCategoryPreference, ToCode(error.category));
  service->Set(kLastErrorExtraPreference, error.extra);
}

// Without preferences this is the null time, so a caller sees no throttling.
base::Time UpdateClientPersistedData::GetThrottleUpdatesUntil() const {
  const prefs::PrefService* service = provider_.Run();
  return service ? service->GetTime(kThrottlePreference) : base::Time();
}

void UpdateClientPersistedData::SetThrottleUpdatesUntil(base::Time time) {
  if (prefs::PrefService* service = provider_.Run()) service->SetTime(kThrottlePreference, time);
}

}  // namespace update_client
