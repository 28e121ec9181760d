#ifndef BASE_MESSAGE_LOOP_MESSAGE_PUMP_NATIVE_H_
#define BASE_MESSAGE_LOOP_MESSAGE_PUMP_NATIVE_H_

#include <memory>
#include <vector>

#include "base/message_loop/message_pump.h"
#include "platform/run_loop/native_application.h"
#include "platform/run_loop/native_run_loop.h"

namespace base {

// Does its work from inside the native run loop of the thread that makes it, which so serves other
// sources too. Anybody may run that loop, also nested in a task; the pump's work goes on there. It
// must not be made while the loop runs.
class MessagePumpCFRunLoopBase : public MessagePump {
 public:
  void Run(Delegate* delegate) override;
  void Quit() override;
  void ScheduleWork() override;
  void ScheduleDelayedWork(const Delegate::NextWorkInfo& next_work_info) override;

 protected:
  MessagePumpCFRunLoopBase();

  // Runs it until `keep_running` is false.
  virtual void RunNativeLoop() = 0;
  // Makes that return soon. False when it has to go on for now.
  virtual bool QuitNativeLoop() = 0;
  virtual void OnLoopEntry() {}

  platform::NativeRunLoop& run_loop() const { return *run_loop_; }
  bool keep_running() const { return keep_running_; }
  // Whether the loop runs at a deeper level than the innermost `Run` has started it at.
  bool IsInForeignLoop() const { return nesting_level_ > run_nesting_level_; }

 private:
  // What the loop does for others, as the delegate is told of it. Null without a delegate.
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
  // Whether the loop had gone to sleep at this level.
  bool EndWaiting();

  const std::shared_ptr<platform::NativeRunLoop> run_loop_ = platform::NativeRunLoop::Current();
  platform::NativeRunLoop::Source work_source_;
  // A nested loop may have used a request for work up that it wasn't allowed to follow.
  platform::NativeRunLoop::Source nesting_deferred_work_source_;
  platform::NativeRunLoop::Timer delayed_work_timer_;
  const platform::NativeRunLoop::Observer observer_;

  // Null outside `Run`.
  Delegate* delegate_ = nullptr;
  bool keep_running_ = true;
  // Work was asked for while there was no delegate.
  bool has_delegateless_work_ = false;
  TimeTicks delayed_work_scheduled_at_ = TimeTicks::Max();

  // How often the loop is entered: now, by the innermost `Run` itself, and at most since nesting
  // last led to deferred work.
  int nesting_level_ = 0;
  int run_nesting_level_ = 0;
  int deepest_nesting_level_ = 0;
  // One for each level that is awake and not in the pump's own work.
  std::vector<WorkItem> work_items_;
  // The levels at which the loop has gone to sleep.
  std::vector<int> wait_levels_;
};

// For any thread.
class MessagePumpNSRunLoop final : public MessagePumpCFRunLoopBase {
 public:
  MessagePumpNSRunLoop();

 private:
  void RunNativeLoop() override;
  bool QuitNativeLoop() override;

  platform::NativeRunLoop::Source quit_source_;
};

// For the main thread, where it also sends the application's events. While a modal loop is nested
// in it, `Quit` waits until that has ended.
class MessagePumpNSApplication final : public MessagePumpCFRunLoopBase {
 private:
  void RunNativeLoop() override;
  bool QuitNativeLoop() override;
  void OnLoopEntry() override;

  platform::NativeApplication& application_ = platform::NativeApplication::Shared();
  // The application was running already, so the innermost `Run` sends the events itself.
  bool running_own_loop_ = false;
  bool quit_pending_ = false;
};

}  // namespace base

#endif  // BASE_MESSAGE_LOOP_MESSAGE_PUMP_NATIVE_H_
