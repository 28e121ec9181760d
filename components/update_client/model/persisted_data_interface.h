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

// Days are counted as the server counts them. Two numbers are none of its days.
inline constexpr int32_t kDateUnknown = -2;
// As an install date: it becomes the day of the next check.
inline constexpr int32_t kDateFirstTime = -1;

using ActiveBitsCallback = base::OnceCallback<void(const std::set<std::string>& active_ids)>;

// Knows which applications have been used. Answers later, on the calling sequence, with the ids
// spelled as they were given.
class ActivityDataService {
 public:
  virtual ~ActivityDataService() = default;

  virtual void GetActiveBits(const std::vector<std::string>& ids,
                             ActiveBitsCallback callback) const = 0;
  virtual void GetAndClearActiveBits(const std::vector<std::string>& ids,
                                     ActiveBitsCallback callback) = 0;
  // Either may be `kDateUnknown`.
  virtual int32_t GetDaysSinceLastActive(const std::string& id) const = 0;
  virtual int32_t GetDaysSinceLastRollCall(const std::string& id) const = 0;
};

// What the engine remembers from one run to the next, mostly per application. Ids ignore ASCII
// case. What was never set reads as `kDateUnknown`, as empty or as an invalid version. Used on the
// engine's sequence.
class UpdateClientPersistedDataInterface {
 public:
  virtual ~UpdateClientPersistedDataInterface() = default;

  virtual void SetLastUpdateCheckError(const CategorizedError& error) = 0;

  // The days on which the server last heard that the application exists, and that it was used.
  virtual int32_t GetDateLastRollCall(const std::string& id) const = 0;
  virtual int32_t GetDateLastActive(const std::string& id) const = 0;
  // A random text in braces, new after each roll call: it shows the server cloned machines.
  virtual std::string GetPingFreshness(const std::string& id) const = 0;

  // Notes that the server heard of these applications on day `datenum`: sets the day of the roll
  // call, a new freshness and an install date that was `kDateFirstTime`. Those that were used get
  // it as their last active day, and lose their active bit and their install id. A negative day
  // changes nothing. `done` runs when the values are in place, which may be during the call.
  virtual void SetDateLastData(const std::vector<std::string>& ids, int32_t datenum,
                               base::OnceClosure done) = 0;
  virtual void SetDateLastActive(const std::string& id, int32_t datenum) = 0;
  virtual void SetDateLastRollCall(const std::string& id, int32_t datenum) = 0;

  virtual int32_t GetInstallDate(const std::string& id) const = 0;
  virtual void SetInstallDate(const std::string& id, int32_t datenum) = 0;
  virtual std::string GetInstallId(const std::string& id) const = 0;
  virtual void SetInstallId(const std::string& id, const std::string& install_id) = 0;

  // The group into which the server has put this installation.
  virtual std::string GetCohort(const std::string& id) const = 0;
  virtual std::string GetCohortHint(const std::string& id) const = 0;
  virtual std::string GetCohortName(const std::string& id) const = 0;
  virtual void SetCohort(const std::string& id, const std::string& cohort) = 0;
  virtual void SetCohortHint(const std::string& id, const std::string& cohort_hint) = 0;
  virtual void SetCohortName(const std::string& id, const std::string& cohort_name) = 0;

  // See `ActivityDataService`.
  virtual void GetActiveBits(const std::vector<std::string>& ids,
                             ActiveBitsCallback callback) const = 0;
  virtual int32_t GetDaysSinceLastRollCall(const std::string& id) const = 0;
  virtual int32_t GetDaysSinceLastActive(const std::string& id) const = 0;

  // Setting an invalid version ends the process. The highest previous version only rises.
  virtual base::Version GetProductVersion(const std::string& id) const = 0;
  virtual void SetProductVersion(const std::string& id, const base::Version& version) = 0;
  virtual base::Version GetMaxPreviousProductVersion(const std::string& id) const = 0;
  virtual void SetMaxPreviousProductVersion(const std::string& id,
                                            const base::Version& version) = 0;

  virtual std::string GetFingerprint(const std::string& id) const = 0;
  virtual void SetFingerprint(const std::string& id, const std::string& fingerprint) = 0;
  virtual std::string GetUserId(const std::string& id) const = 0;
  virtual void SetUserId(const std::string& id, const std::string& user_id) = 0;

  // Until when the server wants no background checks; the null time when it hasn't said so.
  virtual base::Time GetThrottleUpdatesUntil() const = 0;
  virtual void SetThrottleUpdatesUntil(base::Time time) = 0;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_PERSISTED_DATA_INTERFACE_H_
