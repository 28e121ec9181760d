#include "base/process/process_group.h"

#include <signal.h>

#include "base/core/check.h"
#include "base/threading/platform_thread.h"

namespace base {
namespace {

constexpr TimeDelta kTimeToEnd = Seconds(5);

void EndGroup(const Process& leader) {
  const pid_t group = -leader.Pid();
  const TimeTicks deadline = TimeTicks::Now() + kTimeToEnd;
  kill(group, SIGTERM);
  const bool is_leader_gone = leader.WaitForExitWithTimeout(kTimeToEnd, nullptr);
  // The group's id stays valid after its leader has ended: the kernel doesn't give it to another
  // group as long as this one has a member.
  while (kill(group, 0) == 0) {
    if (TimeTicks::Now() >= deadline) {
      kill(group, SIGKILL);
      break;
    }
    PlatformThread::Sleep(Milliseconds(20));
  }
  if (is_leader_gone) return;
  // The child may have moved to another group. Then the signals above haven't reached it.
  kill(leader.Pid(), SIGKILL);
  // This wait has a timeout, since even SIGKILL doesn't end a process that is waiting for a disk.
  leader.WaitForExitWithTimeout(kTimeToEnd, nullptr);
}

}  // namespace

std::optional<int> WaitForGroupLeader(const Process& leader, TimeTicks deadline) {
  CHECK(leader.IsValid());
  int exit_code = 0;
  if (leader.WaitForExitWithTimeout(deadline - TimeTicks::Now(), &exit_code)) return exit_code;
  EndGroup(leader);
  return std::nullopt;
}

}  // namespace base
