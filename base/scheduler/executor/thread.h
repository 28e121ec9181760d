#ifndef BASE_SCHEDULER_EXECUTOR_THREAD_H_
#define BASE_SCHEDULER_EXECUTOR_THREAD_H_

#include <stddef.h>

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "base/functional/callback.h"
#include "base/message_loop/run_loop.h"
#include "base/scheduler/executor/single_thread_task_executor.h"
#include "base/synchronization/waitable_event.h"
#include "base/synchronization/wake_up_flag.h"
#include "base/threading/platform_thread.h"

namespace base {

// What takes and runs the tasks of a `Thread`. Destroyed on that thread when it ends.
class ThreadDelegate {
 public:
  virtual ~ThreadDelegate() = default;
  // Asked before the thread exists.
  virtual scoped_refptr<SingleThreadTaskRunner> GetDefaultTaskRunner() = 0;
  // Afterwards the calling thread can run a `RunLoop`.
  virtual void BindToCurrentThread() = 0;
};

// A thread that runs the tasks posted to it until it is stopped. Started, stopped and destroyed by
// one owner; the rest may happen on any thread.
class Thread : private PlatformThread::Delegate {
 public:
  struct Options {
    MessagePumpType message_pump_type = MessagePumpType::kDefault;
    // Makes the pump instead, on the new thread.
    OnceCallback<std::unique_ptr<MessagePump>()> message_pump_factory;
    // 0 chooses the default.
    size_t stack_size = 0;
    ThreadType thread_type = ThreadType::kDefault;
    // Otherwise `Stop` doesn't wait, and the process may end while the thread runs.
    bool joinable = true;
    // For the thread's sequence manager, which otherwise learns only the type of the pump.
    std::optional<SingleThreadTaskExecutor::Settings> sequence_manager_settings;
  };

  // `delegate` serves the first run, in place of the options' pump and settings.
  explicit Thread(std::string name, std::unique_ptr<ThreadDelegate> delegate = nullptr)
      : name_(std::move(name)), delegate_(std::move(delegate)) {}
  // Stops the thread, and waits also for one that isn't joinable. That is too late for a derived
  // class whose hooks or tasks use its members: it calls `StopAndWait` in its own destructor.
  ~Thread() override;

  // False when the system has no thread left; nothing has changed then. A thread that was stopped
  // can be started again.
  bool Start() { return StartWithOptions({}); }
  bool StartWithOptions(Options options);

  // Waits until the thread runs. False when it was not started.
  bool WaitUntilThreadStarted();

  // Makes the thread end as soon as it has nothing left to run at once. Delayed tasks that are not
  // due by then never run. May also be called by the thread's own tasks.
  void StopSoon();

  // The same, and waits for it if it is joinable. Does nothing for a thread that doesn't run.
  void Stop();

  // Of the thread that was started last. Waits until that exists; 0 if there is none.
  PlatformThreadId GetThreadId();

  // Takes tasks as soon as `Start` has returned, and refuses them after the thread has ended. Null
  // before the first start.
  const scoped_refptr<SingleThreadTaskRunner>& task_runner() const { return task_runner_; }

 protected:
  // Called on the thread, in this order, while it has its default runner. It counts as started
  // after the first.
  virtual void Init() {}
  virtual void Run(RunLoop* run_loop) { run_loop->Run(); }
  virtual void CleanUp() {}

  // `Stop` that also waits for a thread that isn't joinable.
  void StopAndWait();

 private:
  void ThreadMain() override;
  void WaitForDetachedThread();

  const std::string name_;
  PlatformThreadHandle handle_;
  // A thread that isn't joinable may still use this object, until it raises the flag.
  bool is_detached_ = false;
  WakeUpFlag detached_thread_ended_;
  static constexpr PlatformThreadId kIsStarting = ~PlatformThreadId{0};
  std::atomic<PlatformThreadId> id_ = 0;
  WaitableEvent started_;
  scoped_refptr<SingleThreadTaskRunner> task_runner_;
  // The thread runs, and nobody has told it to stop.
  std::atomic<bool> can_be_stopped_ = false;

  // Prepared by the owner, then used by the thread.
  std::unique_ptr<ThreadDelegate> delegate_;
  raw_ptr<RunLoop> run_loop_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_EXECUTOR_THREAD_H_
