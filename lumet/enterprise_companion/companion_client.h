#ifndef LUMET_ENTERPRISE_COMPANION_COMPANION_CLIENT_H_
#define LUMET_ENTERPRISE_COMPANION_COMPANION_CLIENT_H_

#include "base/core/time_delta.h"
#include "base/functional/callback.h"

namespace enterprise_companion {

// The results of `FetchPolicies` that don't come from the enterprise companion itself.
// kCompanionUnavailable means that this program isn't installed or can't be started.
inline constexpr int kCompanionUnavailable = -1;
inline constexpr int kCompanionLost = -2;
inline constexpr int kCompanionTimedOut = -3;

// Makes the enterprise companion fetch the current cloud policies and store them on this machine.
// Starts the enterprise companion if it isn't running. `reason` is an `updater::PolicyFetchReason`.
//
// `done` runs once on the calling sequence, but never before this function has returned. It gets
// the result of the enterprise companion, which is 0 for success, or one of the numbers above.
// After `timeout` it gets kCompanionTimedOut.
//
// Only root can call this function. The process must have a thread pool and an `IpcSupportThread`.
void FetchPolicies(int reason, base::TimeDelta timeout, base::OnceCallback<void(int)> done);

}  // namespace enterprise_companion

#endif  // LUMET_ENTERPRISE_COMPANION_COMPANION_CLIENT_H_
