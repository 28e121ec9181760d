/*
 * Pairs a wait set with two maps of callbacks, one for handles and one for events. `Wait` blocks
 * in the wait set, runs the callbacks of what is ready, and checks the stop flags again.
 */
#include "ferry/public/watchers/sync_handle_registry.h"

#include <algorithm>

#include "base/functional/bind.h"
#include "base/threading/sequence_local_storage.h"

namespace ferry {

base::scoped_refptr<SyncHandleRegistry> SyncHandleRegistry::current() {
  if (!base::SequenceLocalStorageMap::IsSetForCurrentThread()) return new SyncHandleRegistry;
  static auto& slot = *new base::SequenceLocalStorageSlot<base::scoped_refptr<SyncHandleRegistry>>;
  base::scoped_refptr<SyncHandleRegistry>& registry = slot.GetOrCreateValue();
  if (!registry) registry = new SyncHandleRegistry;
  return registry;
}

SyncHandleRegistry::SyncHandleRegistry() = default;
SyncHandleRegistry::~SyncHandleRegistry() = default;

bool SyncHandleRegistry::RegisterHandle(FerryHandle handle, Signals signals,
                                        HandleCallback callback) {
  if (handle_callbacks_.contains(handle)) return false;
  // The callback is stored only if the wait set accepts the handle, because `Wait` expects a
  // callback for each handle that the set reports.
  if (wait_set_.AddHandle(handle, signals) != FerryResult::kOk) return false;
  handle_callbacks_.emplace(handle, std::move(callback));
  return true;
}

void SyncHandleRegistry::UnregisterHandle(FerryHandle handle) {
  if (const auto entry = handle_callbacks_.extract(handle)) wait_set_.RemoveHandle(handle);
}

base::ScopedClosureRunner SyncHandleRegistry::RegisterEvent(base::WaitableEvent* event,
                                                            base::RepeatingClosure callback) {
  const EventKey key = {event, ++last_registration_};
  event_callbacks_.emplace(key, std::move(callback));
  wait_set_.AddEvent(event);
  return base::ScopedClosureRunner(base::BindOnce(&SyncHandleRegistry::UnregisterEvent, this, key));
}

void SyncHandleRegistry::UnregisterEvent(EventKey key) {
  const auto entry = event_callbacks_.extract(key);
  // Registration numbers start at 1, so this finds the event's first remaining registration. If an
  // event has registrations 3 and 7, it stays in the wait set when 3 goes, and leaves it when 7
  // goes.
  const auto other = event_callbacks_.lower_bound({key.first, 0});
  if (other == event_callbacks_.end() || other->first.first != key.first)
    wait_set_.RemoveEvent(key.first);
}

void SyncHandleRegistry::Wait(std::span<const bool* const> should_stop) {
  // A callback may drop the last other reference to the registry.
  const base::scoped_refptr<SyncHandleRegistry> self(this);
  while (std::ranges::none_of(should_stop, [](const bool* flag) { return *flag; })) {
    const WaitSet::Ready ready = wait_set_.Wait(1);
    for (const WaitSet::ReadyHandle& handle : ready.handles)
      handle_callbacks_.at(handle.handle).Run(handle.result);
    if (ready.event) RunEventCallbacks(ready.event);
  }
}

// A callback may add and remove registrations. So the next callback is looked up only when the
// previous one has returned. Callbacks that were registered meanwhile don't run.
//
// `event` may already have been destroyed, so this function only compares its address.
void SyncHandleRegistry::RunEventCallbacks(base::WaitableEvent* event) {
  // Marks where to stop. If the latest number is 7 and a callback registers the same event as 8,
  // that key is greater than `last` and the loop ends. The search by key also works if the
  // previous registration has been removed.
  const EventKey last = {event, last_registration_};
  for (EventKey key = {event, 0};;) {
    const auto next = event_callbacks_.upper_bound(key);
    if (next == event_callbacks_.end() || next->first > last) return;
    key = next->first;
    next->second.Run();
  }
}

}  // namespace ferry
