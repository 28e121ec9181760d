/*
 * Starts and ends the possibly nested loops of a thread, while the thread's registered `Delegate`
 * does the actual running of tasks. `Run` puts the loop on the delegate's stack, lets the delegate
 * run, and takes the loop off again. Requests to quit are brought to the loop's own thread, where
 * they set a flag. The delegate is stopped at once only for the innermost loop, and an outer
 * loop's request waits until the loops inside it have ended.
 */
#include "base/message_loop/run_loop.h"

#include <utility>

#include "base/core/check.h"
#include "base/core/trace_event.h"
#include "base/functional/bind.h"

namespace base {
namespace {

constinit thread_local RunLoop::Delegate* t_delegate = nullptr;

// Runs `closure` on the sequence of `runner`. If the caller is already on that sequence, runs the
// closure before returning.
void RunOn(const scoped_refptr<SingleThreadTaskRunner>& runner, const RepeatingClosure& closure) {
  if (runner->RunsTasksInCurrentSequence()) {
    closure.Run();
  } else {
    runner->PostTask(FROM_HERE, closure);
  }
}

}  // namespace

RunLoop::Delegate::~Delegate() {
  // A delegate that was never registered must not clear the pointer to the registered one.
  if (bound_) t_delegate = nullptr;
}

bool RunLoop::Delegate::WillQuitWhenIdle() const {
  return !active_run_loops_.empty() && active_run_loops_.back()->quit_when_idle_;
}

bool RunLoop::Delegate::ShouldQuitWhenIdle() {
  if (!WillQuitWhenIdle()) return false;
  const ScopedTraceSlice slice("toplevel.flow", "RunLoop_ExitedOnIdle",
                               TraceFlowEnd{active_run_loops_.back()});
  return true;
}

void RunLoop::RegisterDelegateForCurrentThread(Delegate* delegate) {
  CHECK(!t_delegate);
  t_delegate = delegate;
  delegate->bound_ = true;
}

RunLoop::RunLoop(Type type)
    : delegate_(t_delegate),
      type_(type),
      origin_task_runner_(SingleThreadTaskRunner::GetCurrentDefault()) {
  CHECK(delegate_);
}

RunLoop::~RunLoop() = default;

void RunLoop::Run(const Location& location) {
  const ScopedTraceSlice slice("test", "RunLoop::Run", "location", location);
  if (!BeforeRun()) return;
  // `BeforeRun` has already added this loop, so a size of 1 means that it is the outermost one.
  const bool application_tasks_allowed =
      delegate_->active_run_loops_.size() == 1 || type_ == Type::kNestableTasksAllowed;
  delegate_->Run(application_tasks_allowed, TimeDelta::Max());
  AfterRun();
}

bool RunLoop::BeforeRun() {
  // The loop hasn't been added to the stack yet, so `Run` can return without calling `AfterRun`.
  if (quit_called_) {
    const ScopedTraceSlice slice("toplevel.flow", "RunLoop_ExitedEarly", TraceFlowEnd{this});
    return false;
  }
  auto& loops = delegate_->active_run_loops_;
  loops.push_back(this);
  if (loops.size() > 1) {
    delegate_->nesting_observers_.Notify(&NestingObserver::OnBeginNestedRunLoop);
    if (type_ == Type::kNestableTasksAllowed) delegate_->EnsureWorkScheduled();
  }
  running_ = true;
  return true;
}

void RunLoop::AfterRun() {
  const ScopedTraceSlice slice("toplevel.flow", "RunLoop_Exited", TraceFlowEnd{this});
  running_ = false;
  auto& loops = delegate_->active_run_loops_;
  // Loops must end in the reverse order of their start, because the stack's last entry decides
  // which loop a `Quit` stops.
  CHECK(loops.back() == this);
  loops.pop_back();
  if (loops.empty()) return;

  delegate_->nesting_observers_.Notify(&NestingObserver::OnExitNestedRunLoop);
  // If `Quit` was called for the outer loop while the inner one ran, the outer loop hasn't been
  // stopped yet.
  if (loops.back()->quit_called_) delegate_->Quit();
}

void RunLoop::QuitNow() {
  const ScopedTraceSlice slice("toplevel.flow", "RunLoop::Quit", TraceFlowStart{this});
  quit_called_ = true;
  // If loop A runs loop B, a `Quit` for A only sets A's flag. `AfterRun` of B finds the flag and
  // then stops the delegate for A.
  if (running_ && delegate_->active_run_loops_.back() == this) delegate_->Quit();
}

void RunLoop::QuitWhenIdleNow() {
  const ScopedTraceSlice slice("toplevel.flow", "RunLoop::QuitWhenIdle", TraceFlowStart{this});
  quit_when_idle_ = true;
}

RepeatingClosure RunLoop::OnLoopThread(void (RunLoop::*method)()) {
  // The weak pointer is checked where the method runs, on the loop's thread. A callback that
  // outlives the loop therefore does nothing.
  return BindRepeating(&RunOn, origin_task_runner_,
                       BindRepeating(method, weak_factory_.GetWeakPtr()));
}

bool RunLoop::IsNestedOnCurrentThread() {
  return t_delegate && t_delegate->active_run_loops_.size() > 1;
}

void RunLoop::AddNestingObserverOnCurrentThread(NestingObserver* observer) {
  // The list belongs to the delegate, so one must be registered on this thread first.
  t_delegate->nesting_observers_.AddObserver(observer);
}

void RunLoop::RemoveNestingObserverOnCurrentThread(NestingObserver* observer) {
  t_delegate->nesting_observers_.RemoveObserver(observer);
}

}  // namespace base
