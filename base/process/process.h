#ifndef BASE_PROCESS_PROCESS_H_
#define BASE_PROCESS_PROCESS_H_

#include <sys/types.h>
#include <unistd.h>

#include <utility>

#include "base/core/scoped_fd.h"
#include "base/core/time_delta.h"
#include "base/time/time.h"

namespace base {

// A process, named by its id. The object owns nothing: the process goes on when the object is
// destroyed. A child that has ended stays a zombie until `WaitForExit` is called. Once a process
// has ended, the kernel may give its id to another one.
class Process {
 public:
  // How much processor time the kernel gives to the process.
  enum class Priority { kBackground, kVisible, kForeground };

  // Creates an object that refers to no process. An object that has been moved from refers to none
  // either.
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

  // Returns the time at which the process started, to about a hundredth of a second. Returns a null
  // time if there is no such process.
  Time CreationTime() const;

  // Waits until the process has ended, and then returns true. `*exit_code` is what a child has
  // returned, or -1 if a signal has ended it. It is 0 for processes that aren't children, and for
  // children for which another thread has already waited, since their exit codes are unknown.
  //
  // Returns false, and leaves `*exit_code` unchanged, after the timeout, for the current process,
  // and if the kernel can't watch the process. `exit_code` may be null. Blocks, unless `timeout` is
  // zero or negative.
  bool WaitForExitWithTimeout(TimeDelta timeout, int* exit_code) const;
  bool WaitForExit(int* exit_code) const {
    return WaitForExitWithTimeout(TimeDelta::Max(), exit_code);
  }

  // Changes the priority of all threads that the process has now. Threads that these threads start
  // later have the same priority. Without privileges, a process can't leave kBackground again.
  // Returns false, and logs the reason, if the priority of any thread couldn't be changed.
  bool SetPriority(Priority priority) const;

 private:
  pid_t pid_ = 0;
};

// Returns a file descriptor for the process that has this id now (a pidfd). It becomes readable
// when that process ends, and never refers to a later process with the same id. On failure, the
// result is invalid, and errno is ESRCH if there is no such process.
ScopedFD OpenProcessDescriptor(pid_t pid);

inline pid_t GetCurrentProcId() { return getpid(); }

// Returns the id of the process that has started `pid`. If that parent has ended, returns the id of
// the new parent that the kernel has chosen. Returns -1 if there is no process `pid`.
pid_t GetParentProcessId(pid_t pid);

}  // namespace base

#endif  // BASE_PROCESS_PROCESS_H_
