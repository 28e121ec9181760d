#ifndef IPC_CORE_ROUTE_TRAP_LIST_H_
#define IPC_CORE_ROUTE_TRAP_LIST_H_

#include <stdint.h>

#include <vector>

#include "ipc_core/ipc_core.h"

namespace ipc_core {

// While this object exists, its thread counts as being inside a function of `IpcCoreApi`. Events
// that are raised on this thread then have the flag `kTrapWithinApiCall`.
class WithinApiCall {
 public:
  WithinApiCall();
  WithinApiCall(const WithinApiCall&) = delete;
  WithinApiCall& operator=(const WithinApiCall&) = delete;
  ~WithinApiCall();

 private:
  const bool was_within_;
};

// Collects the events that an operation raises while it holds a router's lock. The destructor
// delivers them in order. So this object must be declared before the lock is acquired: it is then
// destroyed after the lock was released.
class PendingTrapEvents {
 public:
  PendingTrapEvents() = default;
  PendingTrapEvents(const PendingTrapEvents&) = delete;
  PendingTrapEvents& operator=(const PendingTrapEvents&) = delete;
  ~PendingTrapEvents();

  void Add(TrapEventHandler handler, uint64_t context, uint32_t flags, const PortalStatus& status);

 private:
  struct Event {
    TrapEventHandler handler;
    uint64_t context;
    uint32_t flags;
    PortalStatus status;
  };

  std::vector<Event> events_;
};

// The traps of one portal. A trap is removed from the list when it fires. Not thread-safe.
class TrapList {
 public:
  // Installs the trap and returns 0. If some of the trap's conditions are already true, installs
  // nothing and returns these conditions.
  [[nodiscard]] uint32_t Add(const TrapConditions& conditions, TrapEventHandler handler,
                             uint64_t context, const PortalStatus& status);

  // These two functions fire the traps whose conditions are now true, in the order in which the
  // traps were installed.
  void NotifyStatusChange(const PortalStatus& status, PendingTrapEvents& events);
  void NotifyNewLocalParcel(const PortalStatus& status, PendingTrapEvents& events);

  // Removes a trap without an event. Returns false if there is no trap with this handler and
  // context.
  [[nodiscard]] bool Remove(TrapEventHandler handler, uint64_t context);
  // Removes all traps, each with an event that has the flag `kTrapRemoved`.
  void RemoveAll(PendingTrapEvents& events);

 private:
  struct TrapRecord {
    TrapConditions conditions;
    TrapEventHandler handler;
    uint64_t context;
  };

  void Notify(const PortalStatus& status, uint32_t occasion, PendingTrapEvents& events);

  std::vector<TrapRecord> traps_;
};

}  // namespace ipc_core

#endif  // IPC_CORE_ROUTE_TRAP_LIST_H_
