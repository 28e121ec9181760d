#ifndef BASE_PROCESS_PROCESS_H_
#define BASE_PROCESS_PROCESS_H_

#include <sys/types.h>
#include <unistd.h>

#include <utility>

#include "base/core/scoped_fd.h"
#include "base/core/time_delta.h"
#include "base/time/time.h"

namespace base {

// Refers to a process by its id. It owns nothing: the process goes on when the object goes, and a
// child that ends stays a zombie until somebody waits for it. Once a process is gone, its id may
// belong to another one.
class Process {
 public:
  // For the system's scheduler.
  enum class Priority { kBackground, kVisible, kForeground };

  // No process, which is what a moved-from object refers to as well.
  Process() = default;
  explicit Process(pid_t pid) : pid_(pid) {}
  Process(Process&& other) noexcept : pid_(std::exchange(other.pid_, 0)) {}
  Process& operator=(Process&& other) noexcept {
    pid_ = std::exchange(other.pid_, 0);
    return *this;
  }

  static Process Current() { return Process(getpid()); }
  static Process Open(pid_t pid) { return Process(pid); }
  Process Duplicate() const { return Process(pid_); }

  bool IsValid() const { return pid_ != 0; }
  bool is_current() const { return pid_ == getpid(); }
  pid_t Pid() const { return pid_; }

  // When the process started, to about a hundredth of a second. Null when there is none.
  Time CreationTime() const;

  // Waits until the process has ended; true when it has. A child is gone afterwards, and
  // `*exit_code` is what it returned, or -1 when a signal ended it. The code is 0 where it can't be
  // known: for other processes, and for children that somebody else has waited for.
  //
  // False, with `*exit_code` unchanged, when the time is up, for the current process, and when the
  // system can't watch the process. `exit_code` may be null. Blocks, unless `timeout` is zero or
  // less.
  bool WaitForExitWithTimeout(TimeDelta timeout, int* exit_code) const;
  bool WaitForExit(int* exit_code) const {
    return WaitForExitWithTimeout(TimeDelta::Max(), exit_code);
  }

  // Applies to all threads that the process has now, and to those that they start. Without
  // privileges there is no way back from kBackground. False, with a record in the log, when it
  // didn't work for all threads.
  bool SetPriority(Priority priority) const;

 private:
  pid_t pid_ = 0;
};

// A descriptor that stands for this very process, whoever gets its id later, and is readable once
// it has ended. Invalid when there is no such process, and then errno is ESRCH, or when it can't be
// had.
ScopedFD OpenProcessDescriptor(pid_t pid);

inline pid_t GetCurrentProcId() { return getpid(); }

// The process that started `pid`, or that has taken its place since. -1 when there is no `pid`.
pid_t GetParentProcessId(pid_t pid);

}  // namespace base

#endif  // BASE_PROCESS_PROCESS_H_
