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
  // The group's number is given to nobody else while it has members.
  while (kill(group, 0) == 0) {
    if (TimeTicks::Now() >= deadline) {
      kill(group, SIGKILL);
      break;
    }
    PlatformThread::Sleep(Milliseconds(20));
  }
  if (is_leader_gone) return;
  // It may have left its group.
  kill(leader.Pid(), SIGKILL);
  // Nothing ends it while it waits for a disk that never answers.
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
