#ifndef BASE_PROCESS_PROCESS_GROUP_H_
#define BASE_PROCESS_PROCESS_GROUP_H_

#include <optional>

#include "base/core/time_ticks.h"
#include "base/process/process.h"

namespace base {

// Waits for a child that is the leader of its own process group. Returns its exit code, or -1 if a
// signal has ended it. Other processes of the group may go on running.
//
// If the child is still running at `deadline`, ends the whole group: by SIGTERM, and after five
// seconds by SIGKILL. Then returns std::nullopt. The child has always ended when the function
// returns, unless it is waiting for a disk that doesn't respond.
std::optional<int> WaitForGroupLeader(const Process& leader, TimeTicks deadline);

}  // namespace base

#endif  // BASE_PROCESS_PROCESS_GROUP_H_
