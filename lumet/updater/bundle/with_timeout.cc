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

// How long this process waits.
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

  // None with what it has given up. Otherwise half of what is left, so that neither many places nor
  // slow answers add up.
  base::TimeDelta For(const std::string& task) {
    const base::AutoLock hold(lock_);
    if (stuck_tasks_.contains(task)) return base::TimeDelta();
    return std::max(left_ / 2, kMinTime);
  }

  void Spend(base::TimeDelta time) {
    const base::AutoLock hold(lock_);
    left_ = std::max(left_ - time, base::TimeDelta());
  }

  // `MarkDone` comes after the result, so nothing stays given up that has one.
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
  std::set<std::string> stuck_tasks_;  // A thread still waits for each.
};

// The file in which the processes of an installation take turns. Empty if there can be none.
base::FilePath FindLockFile() {
  const UpdaterScope scope = geteuid() == 0 ? UpdaterScope::kSystem : UpdaterScope::kUser;
  const std::optional<base::FilePath> directory = GetLocksDirectory(scope);
  if (scope == UpdaterScope::kSystem) base::CreateReadableDirectory(*directory);
  return directory ? directory->Append("slow_disks.lock") : base::FilePath();
}

// Has the same errands of all processes follow each other, for as long as the result lives. One
// byte of the file stands for each; the file stays empty.
base::ScopedFD LockTask(const base::FilePath& file, const std::string& task) {
  base::ScopedFD lock(open(file.value().c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
  struct flock place = {};
  place.l_type = F_WRLCK;
  place.l_start = static_cast<off_t>(base::HashStringToUint64(task) >> 2);
  place.l_len = 1;
  if (lock.is_valid()) fcntl(lock.get(), F_OFD_SETLKW, &place);
  return lock;
}

// Deletes itself at the end.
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
  // Nobody waits for a start that won't come: its promise is broken then.
  int Run() {
    if (!base::LeaveDescriptorTable()) return errno;
    const base::ScopedFD lock = LockTask(lock_file_, name_);
    started_.set_value();
    return work_();
  }

  const std::string name_;
  const std::function<int()> work_;
  // Found before the thread starts, since that looks up the user.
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

// A place that doesn't answer at all costs no more than a look. Other looks don't wait for the
// work, which can honestly take long.
int RunWork(const base::FilePath& path, base::TimeDelta timeout, std::function<int()> work) {
  const auto look = [path] { return WalkTo(path) ? 0 : errno; };
  if (RunTask(path.value(), std::nullopt, look) == ETIMEDOUT) return ETIMEDOUT;
  return RunTask("work at " + path.value(), timeout, std::move(work));
}

// Once an hour for each kind of failure at a place.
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

// A look gets half of what is left.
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
