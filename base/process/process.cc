#include "base/process/process.h"

#include <errno.h>
#include <stdint.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <optional>
#include <string>

#include "base/core/check.h"
#include "base/core/scoped_blocking_call.h"
#include "base/core/trace_event.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_enumerator.h"
#include "base/files/file_util.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"
#include "base/synchronization/wait_until_readable.h"
#include "base/threading/platform_thread.h"

namespace base {
namespace {

FilePath StateDirectory(pid_t pid) { return FilePath("/proc").Append(NumberToString(pid)); }

// The numbers of fields in /proc/PID/stat. Field 0 is the state, which follows the program's name.
enum StateField { kParent = 1, kStartTime = 19 };

std::optional<int64_t> ReadState(pid_t pid, StateField field) {
  std::string text;
  if (!ReadFileToString(StateDirectory(pid).Append("stat"), &text)) return std::nullopt;
  // The program's name stands in parentheses, and can itself contain spaces and parentheses.
  const std::string_view behind_name = std::string_view(text).substr(text.rfind(')') + 1);
  const auto fields =
      SplitStringToViews(behind_name, " ", WhitespaceHandling::kTrim, SplitResult::kNonEmpty);
  int64_t value = 0;
  if (fields.size() <= field || !StringToInt64(fields[field], &value)) return std::nullopt;
  return value;
}

int ExitCodeOf(const siginfo_t& end) { return end.si_code == CLD_EXITED ? end.si_status : -1; }

// Waits until a child has ended. This function is only used if no file descriptor is left for
// `OpenProcessDescriptor`. Returns false after the deadline, and if the process isn't a child.
bool PollForEndOfChild(pid_t pid, TimeDelta deadline, siginfo_t* end) {
  const ScopedBlockingCall blocking(FROM_HERE, BlockingType::kMayBlock);
  while (waitid(P_PID, static_cast<id_t>(pid), end, WEXITED | WNOHANG) == 0) {
    if (end->si_pid != 0) return true;
    if (ReadSystemClock(CLOCK_MONOTONIC) >= deadline) break;
    PlatformThread::Sleep(Milliseconds(10));
  }
  return false;
}

}  // namespace

Time Process::CreationTime() const {
  const std::optional<int64_t> clock_ticks = ReadState(pid_, kStartTime);
  if (!clock_ticks) return Time();
  const TimeDelta start = Seconds(1) * *clock_ticks / sysconf(_SC_CLK_TCK);
  return Time::Now() - (ReadSystemClock(CLOCK_BOOTTIME) - start);
}

bool Process::WaitForExitWithTimeout(TimeDelta timeout, int* exit_code) const {
  if (is_current()) return false;
  const ScopedTraceSlice trace_slice("base", "Process::WaitForExitWithTimeout");
  const TimeDelta deadline = ReadSystemClock(CLOCK_MONOTONIC) + timeout;
  const ScopedFD process = OpenProcessDescriptor(pid_);
  siginfo_t end = {};
  if (!process.is_valid()) {
    if (errno != ESRCH && !PollForEndOfChild(pid_, deadline, &end)) return false;
  } else {
    const ScopedBlockingCall blocking(FROM_HERE, BlockingType::kMayBlock);
    pollfd ended = {process.get(), POLLIN, 0};
    if (!WaitUntilReadable({&ended, 1}, deadline)) return false;
    // `waitid` fails if the process isn't a child, or if another thread has already waited for it.
    // The exit code then stays unknown.
    waitid(P_PIDFD, static_cast<id_t>(process.get()), &end, WEXITED | WNOHANG);
  }
  if (exit_code) *exit_code = end.si_pid == 0 ? 0 : ExitCodeOf(end);
  return true;
}

bool Process::SetPriority(Priority priority) const {
  CHECK(IsValid());
  const int niceness = priority == Priority::kBackground ? 19 : 0;
  int set = 0;
  int failed = 0;
  FileEnumerator threads(StateDirectory(pid_).Append("task"), /*recursive=*/false,
                         FileEnumerator::NAMES_ONLY);
  threads.ForEach([&](const FilePath& path) {
    uint32_t thread = 0;
    StringToUint(path.BaseName().value(), &thread);
    if (setpriority(PRIO_PROCESS, thread, niceness) == 0) {
      ++set;
    } else if (errno != ESRCH) {  // The thread may have ended.
      PLOG(ERROR) << "setpriority";
      ++failed;
    }
  });
  return set > 0 && failed == 0;
}

ScopedFD OpenProcessDescriptor(pid_t pid) {
  return ScopedFD(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
}

pid_t GetParentProcessId(pid_t pid) {
  return static_cast<pid_t>(ReadState(pid, kParent).value_or(-1));
}

}  // namespace base
