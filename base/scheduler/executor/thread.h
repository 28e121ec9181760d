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

// Accepts and runs the tasks of a `Thread`. The delegate is destroyed on that thread, when the
// thread ends.
class ThreadDelegate {
 public:
  virtual ~ThreadDelegate() = default;
  // Called before the thread starts.
  virtual scoped_refptr<SingleThreadTaskRunner> GetDefaultTaskRunner() = 0;
  // Called on the new thread, which can run a `RunLoop` afterwards.
  virtual void BindToCurrentThread() = 0;
};

// A thread that runs the tasks that are posted to it, until it is stopped. Only its owner may
// start, stop and destroy it. The other functions are thread-safe.
class Thread : private PlatformThread::Delegate {
 public:
  struct Options {
    MessagePumpType message_pump_type = MessagePumpType::kDefault;
    // A function that makes the message pump. If this is set, `message_pump_type` has no effect.
    // Called on the new thread.
    OnceCallback<std::unique_ptr<MessagePump>()> message_pump_factory;
    // 0 means the default size.
    size_t stack_size = 0;
    ThreadType thread_type = ThreadType::kDefault;
    // If false, `Stop` doesn't wait for the end of the thread, and the process may end while the
    // thread runs.
    bool joinable = true;
    // The settings for the thread's sequence manager. By default, only the type of the message pump
    // is set.
    std::optional<SingleThreadTaskExecutor::Settings> sequence_manager_settings;
  };

  // If `delegate` is set, the first start uses it to run the thread's tasks, and ignores the
  // options for the message pump and the sequence manager. Later starts don't use `delegate`.
  explicit Thread(std::string name, std::unique_ptr<ThreadDelegate> delegate = nullptr)
      : name_(std::move(name)), delegate_(std::move(delegate)) {}
  // Stops the thread and waits for its end, even if it isn't joinable. If the thread uses members
  // of a derived class, for example in `Run`, that class must call `StopAndWait` in its own
  // destructor. Otherwise these members would already be destroyed here.
  ~Thread() override;

  // Both functions start the thread. They return false if the kernel can't start another thread. A
  // thread that was stopped can be started again.
  bool Start() { return StartWithOptions({}); }
  bool StartWithOptions(Options options);

  // Waits until `Init` has returned on the thread. Returns false if the thread wasn't started.
  bool WaitUntilThreadStarted();

  // Makes the thread end as soon as no task is ready to run. Delayed tasks that aren't due by then
  // never run. The thread's own tasks may call this function, too.
  void StopSoon();

  // Calls `StopSoon`, and waits for the end of the thread if it is joinable. Does nothing if the
  // thread isn't running.
  void Stop();

  // Returns the id of the thread that was started last, or 0 if there is none. If the thread is
  // just starting, waits until it has an id.
  PlatformThreadId GetThreadId();

  // Returns null before the first start. The task runner accepts tasks as soon as `Start` has
  // returned, and refuses them when the thread has ended.
  const scoped_refptr<SingleThreadTaskRunner>& task_runner() const { return task_runner_; }

 protected:
  // The new thread calls these functions one after the other. Its default task runner is already
  // set when it calls `Init`.
  virtual void Init() {}
  virtual void Run(RunLoop* run_loop) { run_loop->Run(); }
  virtual void CleanUp() {}

  // Calls `Stop`, and waits for the end of the thread even if it isn't joinable.
  void StopAndWait();

 private:
  void ThreadMain() override;
  void WaitForDetachedThread();

  const std::string name_;
  PlatformThreadHandle handle_;
  // Whether a thread that isn't joinable may still use this object. Such a thread raises
  // `detached_thread_ended_` when it no longer uses the object.
  bool is_detached_ = false;
  WakeUpFlag detached_thread_ended_;
  static constexpr PlatformThreadId kIsStarting = ~PlatformThreadId{0};
  std::atomic<PlatformThreadId> id_ = 0;
  WaitableEvent started_;
  scoped_refptr<SingleThreadTaskRunner> task_runner_;
  // Whether the thread was started, and nobody has called `StopSoon` since.
  std::atomic<bool> can_be_stopped_ = false;

  // The owner sets `delegate_` before it starts the thread. After that, only the thread uses these
  // members.
  std::unique_ptr<ThreadDelegate> delegate_;
  raw_ptr<RunLoop> run_loop_;
};

}  // namespace base

#endif  // BASE_SCHEDULER_EXECUTOR_THREAD_H_
