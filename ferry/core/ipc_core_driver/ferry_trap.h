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

// The signals of a message pipe whose portal has this status.
SignalsState GetMessagePipeSignals(const ipc_core::PortalStatus& status);

// A trap of the C API, which see. Each trigger stands on two of the core's traps: one, installed
// whenever it is armed, for its signals, and one that tells when its portal is closed or sent away.
// May be used on any thread.
class FerryTrap : public DriverObject<FerryTrap, DriverObjectType::kTrap> {
 public:
  explicit FerryTrap(TrapEventHandler handler);

  FerryResult AddTrigger(FerryHandle handle, Signals signals, uintptr_t context);
  FerryResult RemoveTrigger(uintptr_t context);
  // `*event_count` becomes how many of `events` were written.
  FerryResult Arm(std::span<TrapEvent> events, uint32_t* event_count);

  void Close() override;

 private:
  struct Trigger;
  using TriggerRef = base::scoped_refptr<Trigger>;

  ~FerryTrap() override;

  // The core's handlers. Each consumes a reference to the trigger.
  static void OnPortalSignalled(const ipc_core::TrapEvent* event);
  static void OnPortalRemoved(const ipc_core::TrapEvent* event);

  // These need the lock. Those that deliver an event let go of it meanwhile.
  std::vector<TriggerRef>::iterator FindPlace(uintptr_t context);
  // Nothing if the trigger is now waiting; otherwise why it can't.
  static std::optional<TrapEvent> ArmTrigger(Trigger& trigger);
  void Remove(TriggerRef trigger);
  void DispatchOrQueueEvent(TriggerRef trigger, const TrapEvent& event);
  void Dispatch(const Trigger& trigger, const TrapEvent& event);

  const TrapEventHandler handler_;

  base::Lock lock_;
  bool armed_ = false;
  // By context.
  std::vector<TriggerRef> triggers_;
  // Where `Arm` begins to look, so that a busy trigger can't hide the others.
  size_t cursor_ = 0;

  // The one thread that runs the handler, and the events that it still has to deliver.
  std::optional<base::PlatformThreadId> dispatching_thread_;
  std::vector<std::pair<TriggerRef, TrapEvent>> pending_events_;
  base::ConditionVariable dispatch_ended_{&lock_};
};

}  // namespace ferry::core

#endif  // FERRY_CORE_IPC_CORE_DRIVER_FERRY_TRAP_H_
