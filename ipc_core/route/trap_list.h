#ifndef IPC_CORE_ROUTE_TRAP_LIST_H_
#define IPC_CORE_ROUTE_TRAP_LIST_H_

#include <stdint.h>

#include <vector>

#include "ipc_core/ipc_core.h"

namespace ipc_core {

// Marks its thread as inside an entry of the API, which events then tell their handlers.
class WithinApiCall {
 public:
  WithinApiCall();
  WithinApiCall(const WithinApiCall&) = delete;
  WithinApiCall& operator=(const WithinApiCall&) = delete;
  ~WithinApiCall();

 private:
  const bool was_within_;
};

// The events that an operation raises under a router's lock. They are delivered in order when this
// is destroyed, so it is declared before the lock is taken.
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

// The traps of one portal. Each leaves the list with its one event, unless it is removed by itself.
// Not thread-safe.
class TrapList {
 public:
  // Answers 0 if the trap is installed, else those of its conditions that hold already.
  [[nodiscard]] uint32_t Add(const TrapConditions& conditions, TrapEventHandler handler,
                             uint64_t context, const PortalStatus& status);

  // These fire the traps whose conditions hold, in the order in which they were installed.
  void NotifyStatusChange(const PortalStatus& status, PendingTrapEvents& events);
  void NotifyNewLocalParcel(const PortalStatus& status, PendingTrapEvents& events);

  // Without an event. False if there is no such trap.
  [[nodiscard]] bool Remove(TrapEventHandler handler, uint64_t context);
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
