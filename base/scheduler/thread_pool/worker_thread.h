#ifndef BASE_SCHEDULER_THREAD_POOL_WORKER_THREAD_H_
#define BASE_SCHEDULER_THREAD_POOL_WORKER_THREAD_H_

#include <atomic>

#include "base/core/lock.h"
#include "base/memory/ref_counted.h"
#include "base/scheduler/thread_pool/task_tracker.h"
#include "base/synchronization/wake_up_flag.h"
#include "base/threading/platform_thread.h"

namespace base {

// A thread of the pool. It sleeps until it is woken, runs what it is given, and sleeps again. It
// ends when it is told to, or when the pool has been shut down.
class WorkerThread : public RefCountedThreadSafe<WorkerThread>, private PlatformThread::Delegate {
 public:
  enum class Kind {
    // Runs what comes.
    kPooled,
    // Runs all tasks of several runners, or of one.
    kShared,
    kDedicated,
  };

  WorkerThread(Kind kind, ThreadType type, TaskTracker& tracker);

  // The following may be called from any thread.

  // False when the system has no thread left. A started thread must be joined. Does nothing for one
  // that was told to end already.
  [[nodiscard]] bool Start();
  void WakeUp();
  void TellToEnd();
  // Tells the thread to end and waits for it.
  void Join();

 protected:
  friend class RefCountedThreadSafe<WorkerThread>;
  ~WorkerThread() override = default;

  Kind kind() const { return kind_; }

  // These are called on the thread itself.
  virtual void OnMainEntry() = 0;
  virtual void OnMainExit() = 0;
  // Called after each sleep. No task when there is nothing to do.
  virtual PooledTask GetWork() = 0;
  // Called after each task with the next one of its sequence, if any. Returns what to do next.
  virtual PooledTask SwapTask(PooledTask&& next_of_sequence) = 0;
  virtual void OnUnnecessaryWakeUp() {}
  // After this time without being woken the thread asks for work, too.
  virtual TimeDelta GetSleepTimeout() const { return TimeDelta::Max(); }

  // Unimportant threads become ordinary ones during shutdown, since somebody waits for them.
  void UpdateThreadType();

 private:
  void ThreadMain() override;
  // Several ways to `RunWorker`, so that a stack trace tells what kind of thread it is of.
  [[gnu::noinline]] void RunPooledWorker();
  [[gnu::noinline]] void RunSharedWorker();
  [[gnu::noinline]] void RunDedicatedWorker();
  [[gnu::noinline]] void RunBackgroundPooledWorker();
  [[gnu::noinline]] void RunBackgroundSharedWorker();
  [[gnu::noinline]] void RunBackgroundDedicatedWorker();
  void RunWorker();
  bool ShouldEnd() const { return told_to_end_ || tracker_.IsShutdownComplete(); }
  void Sleep();

  const Kind kind_;
  const ThreadType type_;
  TaskTracker& tracker_;
  std::atomic<bool> told_to_end_ = false;
  WakeUpFlag wake_up_;
  Lock handle_lock_;
  PlatformThreadHandle handle_;
};

// How long a thread that falls asleep `now` keeps the memory that its heap has in reserve: a minute
// while the process is young, then a second. It ends on a whole second of the clock, so that
// threads wake up together for this.
TimeDelta SleepBeforePurge(TimeTicks now, TimeTicks first_sleep_of_process);

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_WORKER_THREAD_H_
