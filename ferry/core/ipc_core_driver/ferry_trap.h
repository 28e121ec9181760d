#ifndef FERRY_CORE_IPC_CORE_DRIVER_FERRY_TRAP_H_
#define FERRY_CORE_IPC_CORE_DRIVER_FERRY_TRAP_H_

#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/core/lock.h"
#include "base/core/platform_thread_id.h"
#include "base/synchronization/condition_variable.h"
#include "ferry/core/ipc_core_driver/driver_object.h"

namespace ferry::core {

// Returns the signals of a message pipe's end. `status` is the status of its portal.
SignalsState GetMessagePipeSignals(const ipc_core::PortalStatus& status);

// A trap of the C API. `SystemThunks` explains how traps work. Each trigger uses two traps of the
// IPC core. One waits for the trigger's signals, and is installed when the trigger is armed. The
// other one reports that the portal was closed or sent to another process.
//
// May be used on any thread.
class FerryTrap : public DriverObject<FerryTrap, DriverObjectType::kTrap> {
 public:
  explicit FerryTrap(TrapEventHandler handler);

  FerryResult AddTrigger(FerryHandle handle, Signals signals, uintptr_t context);
  FerryResult RemoveTrigger(uintptr_t context);
  // `*event_count` receives the number of events that were written to `events`.
  FerryResult Arm(std::span<TrapEvent> events, uint32_t* event_count);

  void Close() override;

 private:
  struct Trigger;
  using TriggerRef = base::scoped_refptr<Trigger>;

  ~FerryTrap() override;

  // The handlers of the core's traps. Each takes over a reference to the trigger.
  static void OnPortalSignalled(const ipc_core::TrapEvent* event);
  static void OnPortalRemoved(const ipc_core::TrapEvent* event);

  // To call the following functions, the caller must hold the lock. They release it while they run
  // the trap's handler.
  std::vector<TriggerRef>::iterator FindPlace(uintptr_t context);
  // Returns std::nullopt if the trigger is now armed. Otherwise, returns the event that has to be
  // delivered at once.
  static std::optional<TrapEvent> ArmTrigger(Trigger& trigger);
  void Remove(TriggerRef trigger);
  void DispatchOrQueueEvent(TriggerRef trigger, const TrapEvent& event);
  void Dispatch(const Trigger& trigger, const TrapEvent& event);

  const TrapEventHandler handler_;

  base::Lock lock_;
  bool armed_ = false;
  // Sorted by context.
  std::vector<TriggerRef> triggers_;
  // The trigger with which the next call of `Arm` begins. It changes each time, so that a trigger
  // that always has an event can't hide the events of the others.
  size_t cursor_ = 0;

  // The thread that is running the handler, and the events that it still has to deliver. Only one
  // thread runs the handler at a time.
  std::optional<base::PlatformThreadId> dispatching_thread_;
  std::vector<std::pair<TriggerRef, TrapEvent>> pending_events_;
  base::ConditionVariable dispatch_ended_{&lock_};
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_FERRY_TRAP_H_
