#include "ferry/core/ipc_core_driver/ferry_trap.h"

#include <algorithm>

#include "base/features.h"
#include "base/threading/thread_restrictions.h"
#include "ferry/core/ipc_core_driver/data_pipe.h"
#include "ferry/core/ipc_core_driver/node.h"

namespace ferry::core {

using ipc_core::PortalStatus;
using ipc_core::Result;

SignalsState GetMessagePipeSignals(const PortalStatus& status) {
  const bool closed = status.flags & ipc_core::kPortalStatusPeerClosed;
  SignalsState state = {closed ? kSignalPeerClosed : kSignalWritable,
                        kSignalPeerClosed | kSignalQuotaExceeded};
  if (status.num_local_parcels > 0) state.satisfied |= kSignalReadable;
  if (!closed) state.satisfiable |= kSignalWritable | kSignalPeerRemote;
  if (!(status.flags & ipc_core::kPortalStatusDead)) state.satisfiable |= kSignalReadable;
  return state;
}

struct FerryTrap::Trigger : base::RefCountedThreadSafe<Trigger> {
  Trigger(FerryTrap* trap, ipc_core::Handle portal, base::scoped_refptr<DataPipeEnd> data_pipe,
          Signals signals, uintptr_t context)
      : trap(trap),
        portal(portal),
        data_pipe(std::move(data_pipe)),
        signals(signals),
        context(context) {}

  // Returns the conditions for the core's trap. Whenever one of them becomes true, the signals may
  // have changed.
  uint32_t GetConditions() const {
    const Signals by_parcels =
        data_pipe ? kSignalReadable | kSignalWritable | kSignalNewDataReadable : kSignalReadable;
    return ipc_core::kTrapDead | (signals & by_parcels ? ipc_core::kTrapAboveMinLocalParcels : 0) |
           (signals & kSignalPeerClosed ? ipc_core::kTrapPeerClosed : 0);
  }

  // Installs a trap of the core, which calls `handler` when one of the conditions in `flags`
  // becomes true. If a condition is already true, writes the portal's status to `*status` and
  // returns false.
  bool InstallCoreTrap(uint32_t flags, ipc_core::TrapEventHandler handler, PortalStatus* status) {
    const ipc_core::TrapConditions conditions = {.flags = flags};
    AddRef();
    const Result result =
        GetIpcCoreApi().Trap(portal, &conditions, handler, reinterpret_cast<uintptr_t>(this), 0,
                             nullptr, nullptr, status);
    if (result == Result::kOk) return true;
    CHECK(result == Result::kFailedPrecondition);
    Release();
    return false;
  }

  // Removes the two traps of the core. The caller must hold the lock of the `FerryTrap`.
  //
  // The trap that calls `OnPortalRemoved` must be removed last, because it keeps the portal open:
  // before a thread can close the portal, it has to run `OnPortalRemoved`, which waits for the
  // lock.
  void TakeCoreTrapsBack() {
    for (const ipc_core::TrapEventHandler handler : {&OnPortalSignalled, &OnPortalRemoved}) {
      constexpr ipc_core::TrapConditions kNone;
      if (GetIpcCoreApi().Trap(portal, &kNone, handler, reinterpret_cast<uintptr_t>(this),
                               ipc_core::kTakeTrapBack, nullptr, nullptr, nullptr) == Result::kOk) {
        Release();
      }
    }
  }

  TrapEvent MakeEvent(const PortalStatus& status) const {
    const SignalsState state =
        data_pipe ? data_pipe->GetSignals(status) : GetMessagePipeSignals(status);
    return {.flags = kTrapEventWithinApiCall,
            .trigger_context = context,
            .result = signals & (state.satisfied | state.satisfiable)
                          ? FerryResult::kOk
                          : FerryResult::kFailedPrecondition,
            .signals_state = state};
  }

  // Returns whether `event` says that the trigger's condition is met, or can't be met any more.
  bool IsDecided(const TrapEvent& event) const {
    return event.result != FerryResult::kOk || (signals & event.signals_state.satisfied);
  }

  // Returns the event that the current signals cause, if any.
  std::optional<TrapEvent> Look() const {
    PortalStatus status;
    CHECK(GetIpcCoreApi().QueryPortalStatus(portal, 0, nullptr, &status) == Result::kOk);
    const TrapEvent event = MakeEvent(status);
    return IsDecided(event) ? std::optional(event) : std::nullopt;
  }

  const base::scoped_refptr<FerryTrap> trap;
  // This object doesn't own the portal. The portal exists at least until `removed` is set: before a
  // thread can close the portal, it has to run `OnPortalRemoved`, which sets `removed`.
  const ipc_core::Handle portal;
  // Null if the trigger watches a message pipe.
  const base::scoped_refptr<DataPipeEnd> data_pipe;
  const Signals signals;
  const uintptr_t context;

  // Protected by the lock of the `FerryTrap`.
  bool armed_in_core = false;
  bool removed = false;
};

FerryTrap::FerryTrap(TrapEventHandler handler) : handler_(handler) {}

FerryTrap::~FerryTrap() = default;

// ---- Adding and removing triggers ----

FerryResult FerryTrap::AddTrigger(FerryHandle handle, Signals signals, uintptr_t context) {
  base::scoped_refptr<DataPipeEnd> data_pipe = DataPipeEnd::FromBox(handle);
  const ipc_core::Handle portal = data_pipe ? data_pipe->GetControlPortal() : handle;
  PortalStatus status;
  if (GetIpcCoreApi().QueryPortalStatus(portal, 0, nullptr, &status) != Result::kOk)
    return FerryResult::kInvalidArgument;
  const auto trigger =
      base::MakeRefCounted<Trigger>(this, portal, std::move(data_pipe), signals, context);

  const base::AutoLock lock(lock_);
  const auto place = FindPlace(context);
  if (place != triggers_.end() && (*place)->context == context) return FerryResult::kAlreadyExists;
  triggers_.insert(place, trigger);
  cursor_ = 0;
  CHECK(trigger->InstallCoreTrap(ipc_core::kTrapRemoved, &OnPortalRemoved, nullptr));
  if (!armed_) return FerryResult::kOk;
  if (const std::optional<TrapEvent> event = ArmTrigger(*trigger)) {
    armed_ = false;
    DispatchOrQueueEvent(trigger, *event);
  }
  return FerryResult::kOk;
}

FerryResult FerryTrap::RemoveTrigger(uintptr_t context) {
  const base::AutoLock lock(lock_);
  const auto place = FindPlace(context);
  if (place == triggers_.end() || (*place)->context != context) return FerryResult::kNotFound;
  (*place)->TakeCoreTrapsBack();
  Remove(*place);
  return FerryResult::kOk;
}

void FerryTrap::Close() {
  const base::AutoLock lock(lock_);
  while (!triggers_.empty()) {
    triggers_.front()->TakeCoreTrapsBack();
    Remove(triggers_.front());
  }
}

void FerryTrap::OnPortalRemoved(const ipc_core::TrapEvent* event) {
  const auto trigger = TriggerRef::Adopt(reinterpret_cast<Trigger*>(event->context));
  const base::AutoLock lock(trigger->trap->lock_);
  if (!trigger->removed) trigger->trap->Remove(trigger);
}

std::vector<FerryTrap::TriggerRef>::iterator FerryTrap::FindPlace(uintptr_t context) {
  return std::ranges::lower_bound(triggers_, context, {}, &Trigger::context);
}

void FerryTrap::Remove(TriggerRef trigger) {
  triggers_.erase(FindPlace(trigger->context));
  cursor_ = 0;
  trigger->removed = true;
  DispatchOrQueueEvent(trigger, {.flags = kTrapEventWithinApiCall,
                                 .trigger_context = trigger->context,
                                 .result = FerryResult::kCancelled});
}

// ---- Arming ----

FerryResult FerryTrap::Arm(std::span<TrapEvent> events, uint32_t* event_count) {
  const base::AutoLock lock(lock_);
  if (armed_) return FerryResult::kOk;
  if (triggers_.empty()) return FerryResult::kNotFound;

  const size_t start = cursor_;
  cursor_ = (start + 1) % triggers_.size();
  uint32_t written = 0;
  for (size_t i = start; i < start + triggers_.size(); ++i) {
    const std::optional<TrapEvent> event = ArmTrigger(*triggers_[i % triggers_.size()]);
    if (!event) continue;
    if (events.empty()) return FerryResult::kFailedPrecondition;
    events[written++] = *event;
    if (written == events.size()) {
      cursor_ = (i + 1) % triggers_.size();
      break;
    }
  }
  armed_ = written == 0;
  if (armed_) return FerryResult::kOk;
  *event_count = written;
  return FerryResult::kFailedPrecondition;
}

std::optional<TrapEvent> FerryTrap::ArmTrigger(Trigger& trigger) {
  if (trigger.signals == 0) {
    return TrapEvent{.flags = kTrapEventWithinApiCall,
                     .trigger_context = trigger.context,
                     .result = FerryResult::kFailedPrecondition};
  }
  // The core's trap doesn't know how full the ring of a data pipe is. It also has no condition for
  // a writable message pipe, because a message pipe is writable until its peer is closed. In both
  // cases, this function has to look at the signals itself.
  const bool core_tells_all = !trigger.data_pipe && !(trigger.signals & kSignalWritable);
  if (!trigger.armed_in_core) {
    PortalStatus status;
    if (!trigger.InstallCoreTrap(trigger.GetConditions(), &OnPortalSignalled, &status))
      return trigger.MakeEvent(status);
    trigger.armed_in_core = true;
  }
  // Look at the signals only after the core's trap was installed. Otherwise, this could happen
  // between the two steps: a message about new data arrives in the pipe's control portal, and
  // another thread reads that message. The core's trap would then see an empty portal, and this
  // trigger would miss the data.
  return core_tells_all ? std::nullopt : trigger.Look();
}

void FerryTrap::OnPortalSignalled(const ipc_core::TrapEvent* core_event) {
  const auto trigger = TriggerRef::Adopt(reinterpret_cast<Trigger*>(core_event->context));
  FerryTrap& trap = *trigger->trap;
  const base::AutoLock lock(trap.lock_);
  trigger->armed_in_core = false;
  if (!trap.armed_ || trigger->removed || (core_event->condition_flags & ipc_core::kTrapRemoved))
    return;

  trap.armed_ = false;
  TrapEvent event = trigger->MakeEvent(*core_event->status);
  if (!(core_event->condition_flags & ipc_core::kTrapWithinApiCall)) event.flags = 0;
  if (trigger->data_pipe && !trigger->IsDecided(event) &&
      !base::FeatureList::IsEnabled(base::kFixDataPipeTrapBug)) {
    return;
  }
  trap.DispatchOrQueueEvent(trigger, event);
}

// ---- Delivering events ----

void FerryTrap::DispatchOrQueueEvent(TriggerRef trigger, const TrapEvent& event) {
  const base::PlatformThreadId this_thread = base::PlatformThreadIdentity::CurrentId();
  const bool is_removal = event.result == FerryResult::kCancelled;
  // If a thread is already running the handler, leave the event to that thread. Waiting for that
  // thread could deadlock: two threads may each run the handler of a trap, and write to a pipe that
  // the other thread's trap watches.
  //
  // Only the removal of a trigger waits until the handler has returned, because the handler must
  // not run for the trigger any more after the removal. If the handler itself removes the trigger,
  // waiting is impossible.
  if (dispatching_thread_ && (dispatching_thread_ == this_thread || !is_removal)) {
    pending_events_.emplace_back(std::move(trigger), event);
    // The thread that delivers the event may be inside a function of the API.
    pending_events_.back().second.flags = kTrapEventWithinApiCall;
    return;
  }
  while (dispatching_thread_) {
    const base::ScopedAllowBaseSyncPrimitivesOutsideBlockingScope allow_wait;
    dispatch_ended_.Wait();
  }
  dispatching_thread_ = this_thread;
  Dispatch(*trigger, event);
  while (!pending_events_.empty()) {
    for (const auto& [pending_trigger, pending_event] : std::exchange(pending_events_, {}))
      Dispatch(*pending_trigger, pending_event);
  }
  dispatching_thread_.reset();
  dispatch_ended_.Signal();
}

void FerryTrap::Dispatch(const Trigger& trigger, const TrapEvent& event) {
  if (trigger.removed && event.result != FerryResult::kCancelled) return;
  const base::AutoUnlock unlock(lock_);
  handler_(&event);
}

}  // namespace ferry::core
