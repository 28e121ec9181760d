#include "lumet/updater/bundle/with_timeout.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <set>
#include <string>

#include "base/core/descriptor_table.h"
#include "base/core/lock.h"
#include "base/core/scoped_blocking_call.h"
#include "base/core/scoped_fd.h"
#include "base/core/time_ticks.h"
#include "base/diagnostics/log_limit.h"
#include "base/diagnostics/logging.h"
#include "base/files/file_util.h"
#include "base/hash/hash.h"
#include "base/threading/platform_thread.h"
#include "lumet/updater/bundle/path_walk.h"
#include "lumet/updater/util/paths.h"

namespace updater {
namespace {

template <typename Result>
bool IsReadyWithin(base::TimeDelta time, const std::future<Result>& result) {
  return result.wait_for(std::chrono::microseconds(time.InMicroseconds())) ==
         std::future_status::ready;
}

// Decides how long this process waits for each task. A task is a function that runs on a thread of
// its own, and has a name.
class WaitingTime {
 public:
  static WaitingTime& Get() {
    static auto& time = *new WaitingTime;
    return time;
  }

  void Reset(base::TimeDelta time) {
    const base::AutoLock hold(lock_);
    left_ = time;
  }

  // Returns how long this process waits for the task to start. It usually waits as long again for
  // the task's result. The returned time is half of what is left for all tasks, but at least
  // `kMinTime`. So a process doesn't wait long even if many paths don't respond. Returns zero if an
  // earlier task with this name has timed out and is still running.
  base::TimeDelta For(const std::string& task) {
    const base::AutoLock hold(lock_);
    if (stuck_tasks_.contains(task)) return base::TimeDelta();
    return std::max(left_ / 2, kMinTime);
  }

  void Spend(base::TimeDelta time) {
    const base::AutoLock hold(lock_);
    left_ = std::max(left_ - time, base::TimeDelta());
  }

  // Marks a task that has timed out as stuck, until `MarkDone` removes the mark. Doesn't mark the
  // task if it has ended in the meantime: `MarkDone` may have been called already, and the mark
  // would stay forever.
  void MarkStuckUnlessReady(const std::string& task, const std::future<int>& result) {
    const base::AutoLock hold(lock_);
    if (!IsReadyWithin(base::TimeDelta(), result)) stuck_tasks_.insert(task);
  }

  void MarkDone(const std::string& task) {
    const base::AutoLock hold(lock_);
    stuck_tasks_.erase(task);
  }

 private:
  static constexpr base::TimeDelta kMinTime = base::Milliseconds(200);

  base::Lock lock_;
  base::TimeDelta left_ = base::Seconds(10);
  std::set<std::string> stuck_tasks_;  // The tasks that have timed out and are still running.
};

// Returns the file whose bytes `LockTask` locks. Returns an empty path if there is no folder for
// the file.
base::FilePath FindLockFile() {
  const UpdaterScope scope = geteuid() == 0 ? UpdaterScope::kSystem : UpdaterScope::kUser;
  const std::optional<base::FilePath> directory = GetLocksDirectory(scope);
  if (scope == UpdaterScope::kSystem) base::CreateReadableDirectory(*directory);
  return directory ? directory->Append("slow_disks.lock") : base::FilePath();
}

// Locks the task with this name, until the caller closes the returned descriptor. Waits first if
// another process has locked the task. Each task has its own byte of `file`, which is locked but
// never written.
base::ScopedFD LockTask(const base::FilePath& file, const std::string& task) {
  base::ScopedFD lock(open(file.value().c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
  struct flock place = {};
  place.l_type = F_WRLCK;
  place.l_start = static_cast<off_t>(base::HashStringToUint64(task) >> 2);
  place.l_len = 1;
  if (lock.is_valid()) fcntl(lock.get(), F_OFD_SETLKW, &place);
  return lock;
}

// Runs a function on a new thread, and deletes itself at the end.
class Task final : public base::PlatformThread::Delegate {
 public:
  Task(std::string name, std::function<int()> work)
      : name_(std::move(name)), work_(std::move(work)) {}
  ~Task() override = default;

  std::future<void> GetStart() { return started_.get_future(); }
  std::future<int> GetResult() { return result_.get_future(); }

  void ThreadMain() override {
    result_.set_value(Run());
    WaitingTime::Get().MarkDone(name_);
    delete this;
  }

 private:
  // `RunTask` waits until `started_` has a value. If the thread can't get a file descriptor table
  // of its own, it ends without setting the value. Then the destructor of `started_` ends the
  // waiting.
  int Run() {
    if (!base::LeaveDescriptorTable()) return errno;
    const base::ScopedFD lock = LockTask(lock_file_, name_);
    started_.set_value();
    return work_();
  }

  const std::string name_;
  const std::function<int()> work_;
  // The file for `LockTask`. `FindLockFile` must be called before the new thread starts, because
  // the new thread has a file descriptor table of its own. `FindLockFile` looks up the user. If
  // users come from a directory service, the C library may use a connection that was opened
  // earlier, and whose descriptor isn't in the new thread's table.
  const base::FilePath lock_file_ = FindLockFile();
  std::promise<void> started_;
  std::promise<int> result_;
};

int RunTask(const std::string& name, std::optional<base::TimeDelta> timeout,
            std::function<int()> work) {
  const base::TimeDelta time = WaitingTime::Get().For(name);
  if (time.is_zero()) return ETIMEDOUT;

  auto task = std::make_unique<Task>(name, std::move(work));
  const std::future<void> start = task->GetStart();
  std::future<int> result = task->GetResult();
  if (!base::PlatformThread::CreateNonJoinableWithType(/*stack_size=*/0, task.get(),
                                                       base::ThreadType::kDefault)) {
    return EAGAIN;
  }
  (void)task.release();
  const base::TimeTicks begin = base::TimeTicks::Now();
  const bool has_ended =
      IsReadyWithin(time, start) && IsReadyWithin(timeout.value_or(time), result);
  if (!timeout) WaitingTime::Get().Spend(base::TimeTicks::Now() - begin);
  if (has_ended) return result.get();
  WaitingTime::Get().MarkStuckUnlessReady(name, result);
  return ETIMEDOUT;
}

// First checks for a few seconds at most whether the file system responds, and then calls `work`.
// The check and the work have different names, and only tasks with the same name wait for each
// other. So later checks of this path don't have to wait for the work.
int RunWork(const base::FilePath& path, base::TimeDelta timeout, std::function<int()> work) {
  const auto look = [path] { return WalkTo(path) ? 0 : errno; };
  if (RunTask(path.value(), std::nullopt, look) == ETIMEDOUT) return ETIMEDOUT;
  return RunTask("work at " + path.value(), timeout, std::move(work));
}

// Logs a failure, but each kind of failure at a path only once an hour.
void LogFailure(const base::FilePath& path, int error) {
  constexpr std::pair<int, const char*> kWarnings[] = {
      {ETIMEDOUT, "Passed over, since nothing answers there: "},
      {ENOMEDIUM, "Passed over, since the disk that belongs there isn't mounted: "},
      {ELOOP, "Left alone, since a user could lead the way there elsewhere: "}};
  const auto warning = std::ranges::find(kWarnings, error, &std::pair<int, const char*>::first);
  const bool is_warning = warning != std::end(kWarnings);
  const std::string text = (is_warning ? warning->second : "Failed to look at ") + path.value();
  if (!base::IsNewInLog(text)) return;
  errno = error;
  LOG_IF(WARNING, is_warning) << text;
  if (!is_warning) VPLOG(1) << text;
}

}  // namespace

// `WaitingTime::For` returns half of the time that is left, so `Reset` needs twice the timeout.
void SetInspectionTimeoutForTests(base::TimeDelta timeout) {
  WaitingTime::Get().Reset(timeout * 2);
}

int RunOnOwnThread(const base::FilePath& path, std::optional<base::TimeDelta> timeout,
                   std::function<int()> work) {
  const base::ScopedBlockingCall blocking(FROM_HERE, base::BlockingType::kMayBlock);
  const int error = timeout ? RunWork(path, *timeout, std::move(work))
                            : RunTask(path.value(), std::nullopt, std::move(work));
  if (error != 0) LogFailure(path, error);
  return error;
}

}  // namespace updater
