#ifndef BASE_SCHEDULER_THREAD_POOL_WORKER_THREAD_H_
#define BASE_SCHEDULER_THREAD_POOL_WORKER_THREAD_H_

#include <atomic>

#include "base/core/lock.h"
#include "base/memory/ref_counted.h"
#include "base/scheduler/thread_pool/task_tracker.h"
#include "base/synchronization/wake_up_flag.h"
#include "base/threading/platform_thread.h"

namespace base {

// A thread of the pool. It sleeps until `WakeUp` is called. Then it runs tasks until there are no
// more, and sleeps again. Once the pool's shutdown is complete, the thread ends instead of sleeping
// again. It also ends when `TellToEnd` is called.
class WorkerThread : public RefCountedThreadSafe<WorkerThread>, private PlatformThread::Delegate {
 public:
  enum class Kind {
    // Runs the tasks of a thread group.
    kPooled,
    // Runs all tasks of several task runners.
    kShared,
    // Runs all tasks of a single task runner.
    kDedicated,
  };

  WorkerThread(Kind kind, ThreadType type, TaskTracker& tracker);

  // The following functions are thread-safe.

  // Starts the thread, which must be joined later. Returns false if the kernel can't start another
  // thread. Does nothing and returns true if `TellToEnd` was called before.
  [[nodiscard]] bool Start();
  void WakeUp();
  void TellToEnd();
  // Calls `TellToEnd` and waits until the thread has ended.
  void Join();

 protected:
  friend class RefCountedThreadSafe<WorkerThread>;
  ~WorkerThread() override = default;

  Kind kind() const { return kind_; }

  // The thread itself calls the following functions.
  virtual void OnMainEntry() = 0;
  virtual void OnMainExit() = 0;
  // Called after each sleep. Returns the task to run, or an empty one if there is nothing to do.
  virtual PooledTask GetWork() = 0;
  // Called after each task with the next task of the same sequence, or an empty one. Returns the
  // task to run next, or an empty one if the thread has to sleep.
  virtual PooledTask SwapTask(PooledTask&& next_of_sequence) = 0;
  virtual void OnUnnecessaryWakeUp() {}
  // If nobody wakes the thread, it calls `GetWork` after this time.
  virtual TimeDelta GetSleepTimeout() const { return TimeDelta::Max(); }

  // Sets the type of the current thread to the one that was given to the constructor. During
  // shutdown, sets it to `kDefault` instead: shutdown may be waiting for an unimportant task, which
  // then ends sooner.
  void UpdateThreadType();

 private:
  void ThreadMain() override;
  // Each of these functions only calls `RunWorker`. There is one function for each kind of thread,
  // so that stack traces show the kind.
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

// Returns how long a thread that falls asleep at `now` keeps its unused memory. After that time,
// the thread returns the memory to the heap.
//
// The time is one minute for threads that fall asleep up to one minute after
// `first_sleep_of_process`, and one second for all others. The end of this time is rounded up to a
// whole second of the clock, so that all sleeping threads wake up together to return their memory.
TimeDelta SleepBeforePurge(TimeTicks now, TimeTicks first_sleep_of_process);

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_WORKER_THREAD_H_
