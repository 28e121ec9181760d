/*
 * Feeds a delegate's tasks into a native run loop, and tells the delegate when the loop is busy
 * with handlers of its own. `Run` attaches the delegate, signals the work source and hands control
 * to the subclass's `RunNativeLoop`. From there, the sources and the timer lead to `RunWork`,
 * while the observer's callbacks keep track of nesting, sleep and open work items. `Quit` asks the
 * subclass to end the native loop, and clears `keep_running_` unless the end is put off.
 */
#include "base/message_loop/message_pump_native.h"

#include <algorithm>
#include <utility>

#include "base/core/check.h"
#include "base/functional/bind.h"

namespace base {

using Activity = platform::NativeRunLoop::Activity;

MessagePumpCFRunLoopBase::MessagePumpCFRunLoopBase()
    : work_source_(1, BindRepeating([this] { RunWork(); })),
      nesting_deferred_work_source_(0, BindRepeating([this] { RunNestingDeferredWork(); })),
      delayed_work_timer_(BindRepeating([this] { RunDelayedWork(); })),
      observer_(BindRepeating([this](Activity activity) { OnActivity(activity); })) {}

void MessagePumpCFRunLoopBase::Run(Delegate* delegate) {
  const bool outer_keeps_running = std::exchange(keep_running_, true);
  // `OnEntry` raises `nesting_level_` only when the native loop starts, so this `Run` will be one
  // level above the present one. Called at level 1, it gets level 2, and a loop at level 3 then
  // counts as foreign.
  const int outer_level = std::exchange(run_nesting_level_, nesting_level_ + 1);
  Delegate* const outer_delegate = delegate_;
  Attach(delegate);
  ScheduleWork();
  RunNativeLoop();
  Attach(outer_delegate);
  run_nesting_level_ = outer_level;
  keep_running_ = outer_keeps_running;
}

void MessagePumpCFRunLoopBase::Quit() {
  if (QuitNativeLoop()) keep_running_ = false;
}

void MessagePumpCFRunLoopBase::ScheduleWork() {
  work_source_.Signal();
  run_loop_->WakeUp();
}

void MessagePumpCFRunLoopBase::ScheduleDelayedWork(const Delegate::NextWorkInfo& next_work_info) {
  // `RunDelayedWork` resets the recorded time to `Max`, so a timer that has fired can be set again
  // for the same time.
  if (next_work_info.delayed_run_time == delayed_work_scheduled_at_) return;
  delayed_work_scheduled_at_ = next_work_info.delayed_run_time;
  // The delegate's clock may show another time than `TimeTicks::Now`. So add the remaining delay to
  // the current time instead of using `delayed_run_time`.
  delayed_work_timer_.SetFireTime(TimeTicks::Now() + next_work_info.remaining_delay());
}

void MessagePumpCFRunLoopBase::Attach(Delegate* delegate) {
  delegate_ = delegate;
  if (delegate_ && std::exchange(has_delegateless_work_, false)) work_source_.Signal();
}

void MessagePumpCFRunLoopBase::RunWork() {
  // The signal is used up by now. `Attach` repeats it as soon as there is a delegate.
  if (!delegate_) has_delegateless_work_ = true;
  if (!delegate_ || !keep_running_) return;
  CloseWorkItem();
  const Delegate::NextWorkInfo next_work = delegate_->DoWork();
  OpenWorkItem();
  if (next_work.is_immediate())
    work_source_.Signal();
  else
    ScheduleDelayedWork(next_work);
}

void MessagePumpCFRunLoopBase::RunNestingDeferredWork() {
  if (delegate_) RunWork();
}

void MessagePumpCFRunLoopBase::RunDelayedWork() {
  delayed_work_scheduled_at_ = TimeTicks::Max();
  RunWork();
}

void MessagePumpCFRunLoopBase::OnActivity(Activity activity) {
  switch (activity) {
    case Activity::kEntry:
      return OnEntry();
    case Activity::kBeforeSources:
      return MaybeScheduleNestingDeferredWork();
    case Activity::kBeforeWaiting:
      return OnBeforeWaiting();
    case Activity::kAfterWaiting:
      return OnAfterWaiting();
    case Activity::kExit:
      return OnExit();
  }
}

void MessagePumpCFRunLoopBase::OnEntry() {
  ++nesting_level_;
  OpenWorkItem();
  deepest_nesting_level_ = std::max(deepest_nesting_level_, nesting_level_);
  OnLoopEntry();
}

void MessagePumpCFRunLoopBase::OnBeforeWaiting() {
  CloseWorkItem();
  wait_levels_.push_back(nesting_level_);
  if (delegate_ && keep_running_) delegate_->DoIdleWork();
  // This comes after the idle work, which may itself have run a nested loop. The signal then makes
  // this loop call `DoWork` again.
  MaybeScheduleNestingDeferredWork();
  if (delegate_) delegate_->BeforeWait();
}

void MessagePumpCFRunLoopBase::OnAfterWaiting() {
  if (EndWaiting()) OpenWorkItem();
}

void MessagePumpCFRunLoopBase::OnExit() {
  MaybeScheduleNestingDeferredWork();
  CloseWorkItem();
  EndWaiting();
  --nesting_level_;
}

void MessagePumpCFRunLoopBase::MaybeScheduleNestingDeferredWork() {
  // If levels 1 to 3 were entered, the record is 3. Back at level 2, the source is signalled and
  // the record drops to 2, so further checks at level 2 do nothing. Level 1 signals once more.
  if (nesting_level_ >= deepest_nesting_level_) return;
  deepest_nesting_level_ = nesting_level_;
  nesting_deferred_work_source_.Signal();
}

void MessagePumpCFRunLoopBase::OpenWorkItem() {
  if (delegate_) delegate_->OnBeginWorkItem();
  work_items_.push_back({delegate_, delegate_ ? delegate_->RunDepth() : 0});
}

void MessagePumpCFRunLoopBase::CloseWorkItem() {
  CHECK(!work_items_.empty());
  const WorkItem item = work_items_.back();
  work_items_.pop_back();
  // Tells the delegate that saw the item begin. `delegate_` may have changed since, if a handler
  // called `Run`.
  if (item.delegate) item.delegate->OnEndWorkItem(item.depth);
}

bool MessagePumpCFRunLoopBase::EndWaiting() {
  if (wait_levels_.empty() || wait_levels_.back() != nesting_level_) return false;
  wait_levels_.pop_back();
  return true;
}

MessagePumpNSRunLoop::MessagePumpNSRunLoop() : quit_source_(0, BindRepeating([] {})) {}

void MessagePumpNSRunLoop::RunNativeLoop() {
  while (keep_running()) run_loop().RunOnce();
}

bool MessagePumpNSRunLoop::QuitNativeLoop() {
  // The handler of this source is empty. The signal only gives `RunOnce` a reason to return, so
  // that `RunNativeLoop` reads `keep_running` again.
  quit_source_.Signal();
  return true;
}

void MessagePumpNSApplication::RunNativeLoop() {
  const bool outer_runs_own_loop = std::exchange(running_own_loop_, application_.is_running());
  if (running_own_loop_) {
    while (keep_running())
      if (auto event = application_.NextEvent()) application_.SendEvent(std::move(*event));
  } else {
    application_.Run();
  }
  running_own_loop_ = outer_runs_own_loop;
}

bool MessagePumpNSApplication::QuitNativeLoop() {
  // Returning false leaves `keep_running_` true, so `DoWork` is still called while the modal loop
  // lasts.
  if (IsInForeignLoop() && application_.is_modal()) {
    quit_pending_ = true;
    return false;
  }
  if (!running_own_loop_) application_.Stop();
  application_.PostEvent({});
  return true;
}

void MessagePumpNSApplication::OnLoopEntry() {
  // `OnEntry` has already raised the level, so this test passes only when the loop is entered at
  // the level of `Run` itself.
  if (!quit_pending_ || IsInForeignLoop() || application_.is_modal()) return;
  quit_pending_ = false;
  Quit();
}

}  // namespace base
