#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_PERSISTED_DATA_INTERFACE_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_PERSISTED_DATA_INTERFACE_H_

#include <stdint.h>

#include <set>
#include <string>
#include <vector>

#include "base/functional/callback.h"
#include "base/time/time.h"
#include "base/values/version.h"
#include "components/update_client/model/errors.h"

namespace update_client {

// Dates are day numbers that the update server defines. This value means that the date isn't known.
inline constexpr int32_t kDateUnknown = -2;
// The install date of a new application. The next update check replaces it with the number of the
// current day.
inline constexpr int32_t kDateFirstTime = -1;

using ActiveBitsCallback = base::OnceCallback<void(const std::set<std::string>& active_ids)>;

// Tells which applications have been used. An application has an active bit, which is set when the
// application is used, and cleared when this was reported to the update server. The callbacks run
// later, on the calling sequence, and get the active ids in the caller's spelling.
class ActivityDataService {
 public:
  virtual ~ActivityDataService() = default;

  virtual void GetActiveBits(const std::vector<std::string>& ids,
                             ActiveBitsCallback callback) const = 0;
  virtual void GetAndClearActiveBits(const std::vector<std::string>& ids,
                                     ActiveBitsCallback callback) = 0;
  // These two functions return `kDateUnknown` if the number of days isn't known.
  virtual int32_t GetDaysSinceLastActive(const std::string& id) const = 0;
  virtual int32_t GetDaysSinceLastRollCall(const std::string& id) const = 0;
};

// Stores what the engine must remember from one run to the next, mostly for each application. Ids
// are compared without regard to ASCII case. A getter returns `kDateUnknown`, an empty text or an
// invalid version if no value is stored. Must be used on the engine's sequence.
class UpdateClientPersistedDataInterface {
 public:
  virtual ~UpdateClientPersistedDataInterface() = default;

  virtual void SetLastUpdateCheckError(const CategorizedError& error) = 0;

  // Returns the day on which the server last heard that the application is installed.
  virtual int32_t GetDateLastRollCall(const std::string& id) const = 0;
  // Returns the day on which the server last heard that the application was used.
  virtual int32_t GetDateLastActive(const std::string& id) const = 0;
  // Returns a random text in braces, which changes after each report to the server. If two machines
  // send the same text, the server knows that one is a clone of the other.
  virtual std::string GetPingFreshness(const std::string& id) const = 0;

  // Records that the server has heard of these applications on the day `datenum`:
  // - `datenum` becomes the date of the last roll call, which is the last report that the
  //   application is installed. From now on, `GetPingFreshness` returns a new text.
  // - `datenum` also becomes the install date in two cases: the install date was `kDateFirstTime`,
  //   or the application had none and this is its first roll call. After that, a missing install
  //   date stays missing, because nobody knows when the application was installed.
  // - For applications that were used, `datenum` also becomes the date of the last activity. Their
  //   active bit and their install id are removed.
  //
  // If `datenum` is negative, nothing changes. `done` runs when the values are stored, possibly
  // during the call.
  virtual void SetDateLastData(const std::vector<std::string>& ids, int32_t datenum,
                               base::OnceClosure done) = 0;
  virtual void SetDateLastActive(const std::string& id, int32_t datenum) = 0;
  virtual void SetDateLastRollCall(const std::string& id, int32_t datenum) = 0;

  virtual int32_t GetInstallDate(const std::string& id) const = 0;
  virtual void SetInstallDate(const std::string& id, int32_t datenum) = 0;
  virtual std::string GetInstallId(const std::string& id) const = 0;
  virtual void SetInstallId(const std::string& id, const std::string& install_id) = 0;

  // The cohort is the group to which the server has assigned this installation of the application.
  virtual std::string GetCohort(const std::string& id) const = 0;
  virtual std::string GetCohortHint(const std::string& id) const = 0;
  virtual std::string GetCohortName(const std::string& id) const = 0;
  virtual void SetCohort(const std::string& id, const std::string& cohort) = 0;
  virtual void SetCohortHint(const std::string& id, const std::string& cohort_hint) = 0;
  virtual void SetCohortName(const std::string& id, const std::string& cohort_name) = 0;

  // The following functions return the same as those of the same names in `ActivityDataService`.
  virtual void GetActiveBits(const std::vector<std::string>& ids,
                             ActiveBitsCallback callback) const = 0;
  virtual int32_t GetDaysSinceLastRollCall(const std::string& id) const = 0;
  virtual int32_t GetDaysSinceLastActive(const std::string& id) const = 0;

  // The following two functions get and set the installed version. Setting an invalid version ends
  // the process.
  virtual base::Version GetProductVersion(const std::string& id) const = 0;
  virtual void SetProductVersion(const std::string& id, const base::Version& version) = 0;
  // The following two functions get and set the highest version that was installed before the
  // current one. Setting a lower version has no effect, and setting an invalid version ends the
  // process.
  virtual base::Version GetMaxPreviousProductVersion(const std::string& id) const = 0;
  virtual void SetMaxPreviousProductVersion(const std::string& id,
                                            const base::Version& version) = 0;

  virtual std::string GetFingerprint(const std::string& id) const = 0;
  virtual void SetFingerprint(const std::string& id, const std::string& fingerprint) = 0;
  virtual std::string GetUserId(const std::string& id) const = 0;
  virtual void SetUserId(const std::string& id, const std::string& user_id) = 0;

  // Returns the time until which the server wants no background requests, or the null time if it
  // hasn't asked for a pause.
  virtual base::Time GetThrottleUpdatesUntil() const = 0;
  virtual void SetThrottleUpdatesUntil(base::Time time) = 0;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_PERSISTED_DATA_INTERFACE_H_
