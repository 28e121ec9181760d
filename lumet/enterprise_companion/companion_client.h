#ifndef LUMET_ENTERPRISE_COMPANION_COMPANION_CLIENT_H_
#define LUMET_ENTERPRISE_COMPANION_COMPANION_CLIENT_H_

#include "base/core/time_delta.h"
#include "base/functional/callback.h"

namespace enterprise_companion {

// Why a fetch has no result of the companion's own.
inline constexpr int kCompanionUnavailable = -1;  // It isn't installed, or couldn't be started.
inline constexpr int kCompanionLost = -2;
inline constexpr int kCompanionTimedOut = -3;

// Has the companion, which is started if need be, bring the stored policies of the cloud up to
// date. `done` runs once, later, on the calling sequence, and after `timeout` at the latest: with
// the companion's result, which is 0 on success, or one of the above. For root; needs the thread
// pool and IPC.
void FetchPolicies(int reason, base::TimeDelta timeout, base::OnceCallback<void(int)> done);

}  // namespace enterprise_companion

#endif  // LUMET_ENTERPRISE_COMPANION_COMPANION_CLIENT_H_
