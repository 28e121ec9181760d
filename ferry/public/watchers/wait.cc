/*
 * Blocks the calling thread on one handle, with a trap made for this call alone. Arming either
 * fails and hands over the event at once, or the thread sleeps until the trap's handler has stored
 * one.
 */
#include "ferry/public/watchers/wait.h"

#include <optional>

#include "base/memory/ref_counted.h"
#include "base/synchronization/waitable_event.h"
#include "ferry/public/system/trap.h"

namespace ferry {
namespace {

// Stores the first event of a trigger. The trap holds a reference to this object until the
// trigger's last event, which is kCancelled.
struct Waiter : base::RefCountedThreadSafe<Waiter> {
  static void OnTrapEvent(const TrapEvent* event) {
    auto* waiter = reinterpret_cast<Waiter*>(event->trigger_context);
    // Later events, such as the final kCancelled, must not overwrite the one that the woken thread
    // copies without a lock.
    if (!waiter->first_event) {
      waiter->first_event = *event;
      waiter->has_event.Signal();
    }
    if (event->result == FerryResult::kCancelled) waiter->Release();
  }

  std::optional<TrapEvent> first_event;
  base::WaitableEvent has_event;
};

}  // namespace

FerryResult Wait(FerryHandle handle, Signals signals, TriggerCondition condition,
                 SignalsState* state) {
  const ScopedTrapHandle trap = CreateTrap(&Waiter::OnTrapEvent);
  const auto waiter = base::MakeRefCounted<Waiter>();
  // This reference belongs to the trigger. `waiter` is destroyed before `trap`, whose closing
  // still runs the handler on this object.
  waiter->AddRef();
  const FerryResult added = FerryAddTrigger(trap.get(), handle, signals, condition,
                                            reinterpret_cast<uintptr_t>(waiter.get()), nullptr);
  if (added != FerryResult::kOk) {
    waiter->Release();
    return added;
  }

  uint32_t count = 1;
  TrapEvent event;
  // kFailedPrecondition means that the trap wasn't armed because the handle is ready already, and
  // `event` says how.
  if (FerryArmTrap(trap.get(), nullptr, &count, &event) != FerryResult::kFailedPrecondition) {
    waiter->has_event.Wait();
    event = *waiter->first_event;
  }
  if (state) *state = event.signals_state;
  return event.result;
}

}  // namespace ferry
