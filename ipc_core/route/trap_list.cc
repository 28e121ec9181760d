/*
 * Checks the traps of a portal against its status and queues an event for each trap that fires.
 * Handlers don't run inside `TrapList`: events gather in a `PendingTrapEvents`, whose destructor
 * calls the handlers. A thread-local flag records whether the thread is inside an API call, and it
 * is read when an event is queued, not when it is delivered.
 */
#include "ipc_core/route/trap_list.h"

#include <algorithm>
#include <utility>

namespace ipc_core {
namespace {

constinit thread_local bool is_within_api_call = false;

// Returns the conditions of the trap that are true. `occasion` is `kTrapNewLocalParcel` if a parcel
// has just arrived, and otherwise 0.
uint32_t SatisfiedFlags(const TrapConditions& conditions, const PortalStatus& status,
                        uint32_t occasion) {
  uint32_t holding = occasion;
  if (status.flags & kPortalStatusPeerClosed) holding |= kTrapPeerClosed;
  if (status.flags & kPortalStatusDead) holding |= kTrapDead;
  // The comparison is strict: with a minimum of 0 one parcel is enough, and with a minimum of 2
  // the third parcel is needed.
  if (status.num_local_parcels > conditions.min_local_parcels) holding |= kTrapAboveMinLocalParcels;
  if (status.num_local_bytes > conditions.min_local_bytes) holding |= kTrapAboveMinLocalBytes;
  return holding & conditions.flags;
}

}  // namespace

// Keeps the former value, so that the end of a nested object doesn't clear the flag while an outer
// one still exists.
WithinApiCall::WithinApiCall() : was_within_(std::exchange(is_within_api_call, true)) {}

WithinApiCall::~WithinApiCall() { is_within_api_call = was_within_; }

PendingTrapEvents::~PendingTrapEvents() {
  for (const Event& pending : events_) {
    // The handler gets a pointer to the copy in `events_`, so it sees the status as it was when
    // the event was raised.
    const TrapEvent event = {
        .context = pending.context, .condition_flags = pending.flags, .status = &pending.status};
    pending.handler(&event);
  }
}

void PendingTrapEvents::Add(TrapEventHandler handler, uint64_t context, uint32_t flags,
                            const PortalStatus& status) {
  if (is_within_api_call) flags |= kTrapWithinApiCall;
  events_.push_back({handler, context, flags, status});
}

uint32_t TrapList::Add(const TrapConditions& conditions, TrapEventHandler handler, uint64_t context,
                       const PortalStatus& status) {
  // The occasion is 0, so parcels that are already there don't count as new ones.
  const uint32_t satisfied = SatisfiedFlags(conditions, status, 0);
  if (!satisfied) traps_.push_back({conditions, handler, context});
  return satisfied;
}

void TrapList::NotifyStatusChange(const PortalStatus& status, PendingTrapEvents& events) {
  Notify(status, 0, events);
}

void TrapList::NotifyNewLocalParcel(const PortalStatus& status, PendingTrapEvents& events) {
  Notify(status, kTrapNewLocalParcel, events);
}

void TrapList::Notify(const PortalStatus& status, uint32_t occasion, PendingTrapEvents& events) {
  std::erase_if(traps_, [&](const TrapRecord& trap) {
    const uint32_t satisfied = SatisfiedFlags(trap.conditions, status, occasion);
    if (satisfied) events.Add(trap.handler, trap.context, satisfied, status);
    return satisfied != 0;
  });
}

bool TrapList::Remove(TrapEventHandler handler, uint64_t context) {
  const auto found = std::ranges::find_if(traps_, [&](const TrapRecord& trap) {
    return trap.handler == handler && trap.context == context;
  });
  if (found == traps_.end()) return false;
  // Erases only the oldest match if the same handler and context were added twice.
  traps_.erase(found);
  return true;
}

void TrapList::RemoveAll(PendingTrapEvents& events) {
  for (const TrapRecord& trap : traps_) events.Add(trap.handler, trap.context, kTrapRemoved, {});
  traps_.clear();
}

}  // namespace ipc_core
