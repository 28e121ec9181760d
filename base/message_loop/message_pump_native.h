#ifndef BASE_MESSAGE_LOOP_MESSAGE_PUMP_NATIVE_H_
#define BASE_MESSAGE_LOOP_MESSAGE_PUMP_NATIVE_H_

#include <memory>
#include <vector>

#include "base/message_loop/message_pump.h"
#include "platform/run_loop/native_application.h"
#include "platform/run_loop/native_run_loop.h"

namespace base {

// A message pump that does its work inside the native run loop of the thread that makes it. So the
// thread can also serve other sources of that loop. Other code may run the native loop as well,
// even inside a task; the pump then works there, too. The pump must not be made while the native
// loop runs.
class MessagePumpCFRunLoopBase : public MessagePump {
 public:
  void Run(Delegate* delegate) override;
  void Quit() override;
  void ScheduleWork() override;
  void ScheduleDelayedWork(const Delegate::NextWorkInfo& next_work_info) override;

 protected:
  MessagePumpCFRunLoopBase();

  // Runs the native loop until `keep_running` returns false.
  virtual void RunNativeLoop() = 0;
  // Makes `RunNativeLoop` return soon. Returns false if the native loop can't end yet.
  virtual bool QuitNativeLoop() = 0;
  virtual void OnLoopEntry() {}

  platform::NativeRunLoop& run_loop() const { return *run_loop_; }
  bool keep_running() const { return keep_running_; }
  // Returns whether other code runs the native loop, nested in the innermost `Run`.
  bool IsInForeignLoop() const { return nesting_level_ > run_nesting_level_; }

 private:
  // A period in which the native loop may do work for other code. The delegate is told when it
  // begins and ends. `delegate` is null if there was none at the beginning.
  struct WorkItem {
    Delegate* delegate;
    int depth;
  };

  void Attach(Delegate* delegate);
  void RunWork();
  void RunNestingDeferredWork();
  void RunDelayedWork();

  void OnActivity(platform::NativeRunLoop::Activity activity);
  void OnEntry();
  void OnBeforeWaiting();
  void OnAfterWaiting();
  void OnExit();

  void MaybeScheduleNestingDeferredWork();
  void OpenWorkItem();
  void CloseWorkItem();
  // Called when the loop doesn't sleep any more. Returns whether it slept at the current nesting
  // level.
  bool EndWaiting();

  const std::shared_ptr<platform::NativeRunLoop> run_loop_ = platform::NativeRunLoop::Current();
  platform::NativeRunLoop::Source work_source_;
  // Signalled when a nested loop has ended, to ask for work again. While the nested loop ran,
  // requests for work may have had no effect, since it wasn't allowed to run tasks.
  platform::NativeRunLoop::Source nesting_deferred_work_source_;
  platform::NativeRunLoop::Timer delayed_work_timer_;
  const platform::NativeRunLoop::Observer observer_;

  // Null outside `Run`.
  Delegate* delegate_ = nullptr;
  bool keep_running_ = true;
  // Whether work was requested while there was no delegate.
  bool has_delegateless_work_ = false;
  TimeTicks delayed_work_scheduled_at_ = TimeTicks::Max();

  // How many runs of the native loop are nested in each other at the moment.
  int nesting_level_ = 0;
  // The nesting level at which the innermost `Run` runs the native loop.
  int run_nesting_level_ = 0;
  // The greatest value of `nesting_level_` since `nesting_deferred_work_source_` was last
  // signalled.
  int deepest_nesting_level_ = 0;
  // One item for each nesting level that neither sleeps nor does the pump's own work.
  std::vector<WorkItem> work_items_;
  // The nesting levels at which the loop sleeps.
  std::vector<int> wait_levels_;
};

// A native message pump for any thread.
class MessagePumpNSRunLoop final : public MessagePumpCFRunLoopBase {
 public:
  MessagePumpNSRunLoop();

 private:
  void RunNativeLoop() override;
  bool QuitNativeLoop() override;

  platform::NativeRunLoop::Source quit_source_;
};

// A native message pump for the main thread, which also dispatches the events of the application.
// If `Quit` is called while a modal loop runs inside this one, it takes effect when the modal loop
// has ended.
class MessagePumpNSApplication final : public MessagePumpCFRunLoopBase {
 private:
  void RunNativeLoop() override;
  bool QuitNativeLoop() override;
  void OnLoopEntry() override;

  platform::NativeApplication& application_ = platform::NativeApplication::Shared();
  // Whether the application was already running when the innermost `Run` began. If so, that `Run`
  // dispatches the events itself.
  bool running_own_loop_ = false;
  bool quit_pending_ = false;
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_MESSAGE_PUMP_NATIVE_H_
