#include "ferry/public/watchers/simple_watcher.h"

#include <utility>

#include "base/core/check.h"
#include "base/core/trace_event.h"
#include "base/functional/bind.h"
#include "base/task/single_thread_task_runner.h"
#include "base/threading/heap_context_tracker.h"
#include "ferry/public/system/ferry_event_record.h"
#include "ferry/public/system/trap.h"

namespace ferry {

// Connects the trap's handler, which runs on any thread, to the watcher. Each call of `Watch`
// creates a `Context`. The trap holds a reference to the `Context` until its last event for the
// watched handle, which is kCancelled.
class SimpleWatcher::Context : public base::RefCountedThreadSafe<Context> {
 public:
  explicit Context(SimpleWatcher& watcher)
      : watcher_(watcher.weak_factory_.GetWeakPtr()),
        task_runner_(watcher.task_runner_),
        is_default_task_runner_(watcher.is_default_task_runner_),
        watch_id_(watcher.watch_id_),
        handler_tag_(watcher.handler_tag_) {}

  uintptr_t trigger() const { return reinterpret_cast<uintptr_t>(this); }

  static void OnTrapEvent(const TrapEvent* event) {
    const auto* context = reinterpret_cast<const Context*>(event->trigger_context);
    context->Notify(*event);
    if (event->result == FerryResult::kCancelled) context->Release();
  }

 private:
  friend class base::RefCountedThreadSafe<Context>;
  ~Context() = default;

  void Notify(const TrapEvent& event) const {
    if (!watcher_.MaybeValid()) return;
    // The callback may run at once only if this thread isn't inside a function of the Ferry API.
    // The caller of such a function doesn't expect the callback to run before the function returns.
    if (!(event.flags & kTrapEventWithinApiCall) && is_default_task_runner_ &&
        task_runner_->RunsTasksInCurrentSequence()) {
      if (watcher_) watcher_->OnHandleReady(watch_id_, event.result, event.signals_state);
      return;
    }
    const base::ScopedHeapTaskContext heap_context(handler_tag_);
    task_runner_->PostTask(FROM_HERE, base::BindOnce(&SimpleWatcher::OnHandleReady, watcher_,
                                                     watch_id_, event.result, event.signals_state));
  }

  const base::WeakPtr<SimpleWatcher> watcher_;
  const base::scoped_refptr<base::SequencedTaskRunner> task_runner_;
  const bool is_default_task_runner_;
  const uint32_t watch_id_;
  const char* const handler_tag_;
};

SimpleWatcher::SimpleWatcher(const base::Location& from_here, ArmingPolicy arming_policy,
                             base::scoped_refptr<base::SequencedTaskRunner> task_runner,
                             const char* handler_tag)
    : arming_policy_(arming_policy),
      task_runner_(std::move(task_runner)),
      is_default_task_runner_(base::SingleThreadTaskRunner::HasCurrentDefault() &&
                              base::SingleThreadTaskRunner::GetCurrentDefault().get() ==
                                  task_runner_.get()),
      handler_tag_(handler_tag ? handler_tag : from_here.file_name()),
      trap_(CreateTrap(&Context::OnTrapEvent)) {}

SimpleWatcher::~SimpleWatcher() { Cancel(); }

FerryResult SimpleWatcher::Watch(FerryHandle handle, Signals signals, TriggerCondition condition,
                                 ReadyCallbackWithState callback) {
  CHECK(!IsWatching());
  ++watch_id_;
  auto context = base::MakeRefCounted<Context>(*this);
  context->AddRef();
  const FerryResult result =
      FerryAddTrigger(trap_.get(), handle, signals, condition, context->trigger(), nullptr);
  if (result != FerryResult::kOk) {
    context->Release();
    return result;
  }
  context_ = std::move(context);
  callback_ = std::move(callback);
  if (arming_policy_ == ArmingPolicy::kAutomatic) ArmOrNotify();
  return result;
}

FerryResult SimpleWatcher::Watch(FerryHandle handle, Signals signals, ReadyCallback callback) {
  return Watch(handle, signals, TriggerCondition::kSignalsSatisfied,
               base::BindRepeating([](const ReadyCallback& callback, FerryResult result,
                                      const SignalsState&) { callback.Run(result); },
                                   std::move(callback)));
}

void SimpleWatcher::Cancel() {
  if (!IsWatching()) return;
  // `FerryRemoveTrigger` causes the event kCancelled, which must not reach the callback. So the
  // weak pointers to this watcher are invalidated first.
  weak_factory_.InvalidateWeakPtrs();
  const auto context = std::move(context_);
  const auto callback = std::move(callback_);
  FerryRemoveTrigger(trap_.get(), context->trigger(), nullptr);
}

FerryResult SimpleWatcher::Arm(FerryResult* ready_result, SignalsState* ready_state) {
  uint32_t count = 1;
  TrapEvent event;
  const FerryResult result = FerryArmTrap(trap_.get(), nullptr, &count, &event);
  if (result == FerryResult::kFailedPrecondition) {
    if (ready_result) *ready_result = event.result;
    if (ready_state) *ready_state = event.signals_state;
  }
  return result;
}

void SimpleWatcher::ArmOrNotify() {
  if (!IsWatching()) return;
  FerryResult ready_result = FerryResult::kOk;
  SignalsState ready_state;
  const FerryResult result = Arm(&ready_result, &ready_state);
  // kNotFound means that the trap has no trigger any more, because the handle was closed. A task
  // that reports this to the callback has already been posted.
  if (result == FerryResult::kOk || result == FerryResult::kNotFound) return;
  const base::ScopedHeapTaskContext heap_context(handler_tag_);
  task_runner_->PostTask(FROM_HERE,
                         base::BindOnce(&SimpleWatcher::OnHandleReady, weak_factory_.GetWeakPtr(),
                                        watch_id_, ready_result, ready_state));
}

void SimpleWatcher::OnHandleReady(uint32_t watch_id, FerryResult result,
                                  const SignalsState& state) {
  if (watch_id != watch_id_ || !IsWatching()) return;
  const ReadyCallbackWithState callback = callback_;
  if (result == FerryResult::kCancelled) {
    context_.reset();
    callback_ = nullptr;
  }

  const auto self = weak_factory_.GetWeakPtr();
  {
    const base::ScopedTraceSlice slice("toplevel", "SimpleWatcher::OnHandleReady",
                                       FerryEventRecord{.watcher_tag = handler_tag_});
    const base::ScopedHeapTaskContext heap_context(handler_tag_);
    callback.Run(result, state);
  }
  if (self && watch_id == watch_id_ && result != FerryResult::kFailedPrecondition &&
      arming_policy_ == ArmingPolicy::kAutomatic) {
    ArmOrNotify();
  }
}

}  // namespace ferry
