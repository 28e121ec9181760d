#ifndef BASE_MESSAGE_LOOP_MESSAGE_PUMP_NATIVE_H_
#define BASE_MESSAGE_LOOP_MESSAGE_PUMP_NATIVE_H_

#include <memory>
#include <vector>

#include "base/message_loop/message_pump.h"
#include "platform/run_loop/native_application.h"
#include "platform/run_loop/native_run_loop.h"

namespace base {

// A message pump that runs tasks inside the native run loop of the thread that makes it. So the
// loop also calls the handlers of its other sources and timers. If a task or a handler inside `Run`
// runs the native loop again, the pump also calls `DoWork` in that nested loop. The pump must not
// be made while the native loop runs.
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
  // Returns whether a task or a handler inside the innermost `Run` has started the native loop
  // again, without calling `Run`.
  bool IsInForeignLoop() const { return nesting_level_ > run_nesting_level_; }

 private:
  // A period in which the native loop is awake, but runs none of the pump's tasks. During that
  // time, the loop may call handlers of other sources. The delegate is told when the period begins
  // and ends. `delegate` is null if the pump had no delegate when the period began.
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
  // Records that the loop no longer sleeps. Returns false if it didn't sleep at the current nesting
  // level.
  bool EndWaiting();

  const std::shared_ptr<platform::NativeRunLoop> run_loop_ = platform::NativeRunLoop::Current();
  platform::NativeRunLoop::Source work_source_;
  // Signalled when a nested loop has ended, to make the outer loop call `DoWork`. Tasks may still
  // be waiting: the nested loop may have called `DoWork` while no tasks were allowed to run.
  platform::NativeRunLoop::Source nesting_deferred_work_source_;
  platform::NativeRunLoop::Timer delayed_work_timer_;
  const platform::NativeRunLoop::Observer observer_;

  // The delegate of the innermost `Run`, or null if `Run` isn't running.
  Delegate* delegate_ = nullptr;
  bool keep_running_ = true;
  // Whether `ScheduleWork` was called while there was no delegate.
  bool has_delegateless_work_ = false;
  TimeTicks delayed_work_scheduled_at_ = TimeTicks::Max();

  // The number of runs of the native loop that are nested in each other at the moment.
  int nesting_level_ = 0;
  // The nesting level at which the innermost `Run` runs the native loop.
  int run_nesting_level_ = 0;
  // The greatest value of `nesting_level_` since `nesting_deferred_work_source_` was last
  // signalled.
  int deepest_nesting_level_ = 0;
  // The open work items, the innermost last. Each nested run of the native loop has one, except
  // while the loop sleeps or runs tasks of the pump.
  std::vector<WorkItem> work_items_;
  // The nesting levels at which the loop sleeps.
  std::vector<int> wait_levels_;
};

// A native message pump that works on any thread.
class MessagePumpNSRunLoop final : public MessagePumpCFRunLoopBase {
 public:
  MessagePumpNSRunLoop();

 private:
  void RunNativeLoop() override;
  bool QuitNativeLoop() override;

  platform::NativeRunLoop::Source quit_source_;
};

// A native message pump for the main thread, which also dispatches the events of the application.
// If `Quit` is called during a nested modal loop, it takes effect only when the modal loop has
// ended.
class MessagePumpNSApplication final : public MessagePumpCFRunLoopBase {
 private:
  void RunNativeLoop() override;
  bool QuitNativeLoop() override;
  void OnLoopEntry() override;

  platform::NativeApplication& application_ = platform::NativeApplication::Shared();
  // Whether the application was already running when the innermost `Run` began. In that case, `Run`
  // can't call `NativeApplication::Run`, and dispatches the events itself.
  bool running_own_loop_ = false;
  bool quit_pending_ = false;
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_MESSAGE_PUMP_NATIVE_H_
