#ifndef BASE_PROCESS_PROCESS_GROUP_H_
#define BASE_PROCESS_PROCESS_GROUP_H_

#include <optional>

#include "base/core/time_ticks.h"
#include "base/process/process.h"

namespace base {

// Waits for a child that leads a process group of its own, and answers its exit code, which is -1
// when a signal ended it. What it leaves running is left alone.
//
// If the child is still there at `deadline`, the whole group is asked to end, and what is left of
// it five seconds later is killed. The answer is nothing then. Either way the child is gone, unless
// the system has it wait for a disk that doesn't answer.
std::optional<int> WaitForGroupLeader(const Process& leader, TimeTicks deadline);

}  // namespace base

#endif  // BASE_PROCESS_PROCESS_GROUP_H_
